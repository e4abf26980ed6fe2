#pragma once

#include "SteeredProgram.h"
#include "Surroundings.h"

#include <QElapsedTimer>
#include <QSet>
#include <random>
#include <span>

namespace vela::testing {

// Somebody who does one thing after the other at random, but leaves alone what was there at the beginning.
class Operator {
public:
    // Films that may be shown, and a folder for what is written: also "deeds", what was done when. With a folder on
    // another disk the show moves to and fro between them.
    Operator(SteeredShow& show, Surroundings& surroundings, QStringList films, QString folder, QString otherDisk,
             unsigned seed);

    // A few of everything, to begin with.
    void setTheStage();
    void doSomething();
    // What belongs to the work on a show that is not on air: layers, texts and saves.
    void prepareSomething();
    // Takes away all that has been added, and mends what has failed.
    void clearTheStage();

private:
    using Paths = QMap<QString, QString>;
    struct Deed {
        int weight;
        void (Operator::*deed)();
    };

    int upTo(int most) { return std::uniform_int_distribution(0, most)(random_); }
    // Nothing of an empty list, as that of a program which has ended.
    template <typename List> typename List::value_type any(const List& list) {
        return list.isEmpty() ? typename List::value_type() : list[upTo(int(list.size()) - 1)];
    }
    // Of a collection, what was added; empty without any.
    QString anyAdded(const QString& collection);
    Paths addedTo(const QString& collection);
    // Notes the deed. Whatever fails by itself, because something else has gone meanwhile, is no fault.
    SteeredShow::Answer act(const QString& path, const QByteArray& method = "POST", const QVariantMap& body = {});
    void note(const QString& deed);
    QVariantMap randomValues(const QVariant& resource);

    void doOneOf(std::span<const Deed> deeds);
    void addSource();
    void addLayer();
    void addOutput();
    void changeValues();
    void switchLayer();
    void useLayerSets();
    void switchOutput();
    void steerSource();
    void remove();
    void undoAndRedo();
    void save();
    void saveOnOtherDisk();
    void lookAtPicture();
    void upsetSurroundings();
    void holdUpSound();

    SteeredShow& show_;
    Surroundings& surroundings_;
    const QStringList films_;
    const QString folder_, otherDisk_;
    std::mt19937 random_;
    QElapsedTimer clock_;
    QMap<QString, QSet<QString>> atFirst_; // identifiers by collection
    QFile deeds_;
    QStringList packages_; // that the show was saved in, the newest last
};

} // namespace vela::testing
