#pragma once

#include "app/base/uikit/values/HYShowStateProvider.h"
#include "platform/object/Object.h"

#include <QIcon>
#include <typeindex>

namespace vela {

class HYOutputDestination;
class HYOutputDestinationContext;

// One kind of output: how it is stored, called and offered. Kinds are added before the program starts, and stay.
struct HYOutputDestinationTemplate {
    QString representedType; // names the kind in stored shows, whatever the class is called
    QString typeIdentifier;
    std::optional<HYShowStateProvider::OutputType> outputType; // none for the virtual cameras
    QString typeDescription;                                   // also the title of an output without one
    QString settingsKey;                                       // of the settings in the saved dictionary

    QString name;        // in the picker; empty: not offered
    QString categoryKey; // its heading, behind letters that sort it: "cccc Writer"
    QString iconType;    // for numberedImage
    QString helpText;
    QString otherWords; // by which people may look for it
    QString summary, helpTopic;
    // Why it can't be used on this machine; nothing, or an empty text, when it can.
    std::function<QString()> unavailableReason;
    // Sets up an output that the user has just made.
    std::function<void(HYOutputDestination&)> prepare;
    // Whether an output that was live when its show was saved starts when that is opened.
    bool resumes = false;
    QString usageName = {}; // under which the diagnostics hear of its runs; empty: they don't
    // What is told when its show ends and it runs on, since somebody may believe that nobody watches any more.
    QString runsOnText = {};

    // Filled in when it is added.
    std::type_index outputClass = typeid(void);
    std::function<Ref<HYOutputDestination>(const Ref<HYOutputDestinationContext>&)> make;

    QIcon defaultIcon() const;
    // Of all that remote control can read and write in the settings.
    QVariantList parameterDescriptions() const;

    // By category, then by name.
    static QList<const HYOutputDestinationTemplate*> all();
    // Null for an unknown one.
    static const HYOutputDestinationTemplate* of(const HYOutputDestination& output);
    static const HYOutputDestinationTemplate* forClassName(const QString& className);
    static const HYOutputDestinationTemplate* forTypeIdentifier(const QString& typeIdentifier);
    static bool add(HYOutputDestinationTemplate record);
};

// In the kind's own file.
//
//     static const bool added = addOutputKind<HYFileWriterOutputDestination>({.representedType = "HYFileWriter…", …});
template <class Kind> bool addOutputKind(HYOutputDestinationTemplate record) {
    record.outputClass = typeid(Kind);
    record.make = [](const Ref<HYOutputDestinationContext>& context) { return make<Kind>(context); };
    return HYOutputDestinationTemplate::add(std::move(record));
}

} // namespace vela
