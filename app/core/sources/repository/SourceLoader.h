#pragma once

#include "platform/object/Object.h"

#include <QHash>
#include <QSet>
#include <QUrl>

namespace vela {

class HYFileReference;
class HYSource;
class HYSourceRepository;

// What became of a list of stored sources.
struct LoadedSources {
    QList<Ref<HYSource>> sources; // all that stand for the stored ones, also those that were there already
    QList<Ref<HYSource>> added;   // the new ones among them
    // From each stored identifier to that of the source which stands for it now; to an empty text when none does.
    QHash<QString, QString> effectiveIdentifiers;
};

// Makes the sources of a repository from stored dictionaries and from files.
class SourceLoader {
public:
    struct Options {
        // They come from another show: what this one has of them stays as it is, and its placeholders replace theirs.
        bool areForeign = false;
        // Else a name that a source of the repository has gets a number.
        bool keepsNames = false;
        std::function<void(double fractionDone)> progressHandler;
    };

    explicit SourceLoader(HYSourceRepository& repository) : repository_(repository) {}

    // Makes all sources, then sets them up, then connects their filters, so their order does not matter. Appends them
    // to the repository's list, without group, undo or notification.
    LoadedSources addSourcesFromPropertyList(const QVariantList& list, const Options& options);
    // Reads the "sources" of a show that is being opened. What can't be made is written back when it is saved.
    void readSources(const QVariantList& list, std::function<void(double)> progressHandler = {});

    // Make sources from properties, and insert none of them.
    Result<Ref<HYSource>> createUninitalizedSourceWithProperties(const QVariantMap& properties) const;
    Result<Ref<HYSource>> createSourceWithProperties(const QVariantMap& properties) const; // only tests call it
    // Null when no kind takes the file.
    Ref<HYSource> createSourceWithFileReference(const Ref<HYFileReference>& file) const;
    // With bit 0 of the mask the files stay where they are, else the show gets copies. Files that give no source are
    // logged and left out.
    QList<Ref<HYSource>> createSourcesWithURLs(const QList<QUrl>& urls, unsigned mask) const;
    // The types of files that some kind takes.
    static QStringList supportedUTITypes();

    // The stored sources that could not be made when the show was opened.
    bool isUnmade(const QString& identifier) const;
    void addDependenciesOfUnmade(QVariantMap& dependencies) const;
    void insertUnmade(QVariantList& savedSources) const;

private:
    struct Unmade {
        qsizetype index; // in the stored list
        QVariantMap dictionary;
    };

    HYSourceRepository& repository_;
    QList<Unmade> unmade_; // by index
    QSet<QString> unmadeIdentifiers_;
};

} // namespace vela
