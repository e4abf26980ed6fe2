#pragma once

#include "app/core/sources/repository/SourceLoader.h"

namespace vela {

// One run of the loader through a list of stored sources, in three passes.
class SourceListLoad {
public:
    SourceListLoad(HYSourceRepository& repository, const QVariantList& list, SourceLoader::Options options);

    LoadedSources run();
    // Afterwards: where in the list the dictionaries stand that gave no source. Ascending.
    QList<qsizetype> unmadeIndexes() const;

private:
    struct Entry {
        qsizetype index;
        QVariantMap dictionary; // with the identifier and the name that its source gets
        QString storedIdentifier;
        Ref<HYSource> source; // the one that stands for it, if any
        bool isNew = false;   // this entry has made it
        bool isUnmade = false;
    };

    void findOrCreate(Entry& entry);
    void create(Entry& entry, bool needsNewIdentifier);
    bool isToBeSetUp(const Entry& entry) const;
    void configure(Entry& entry);
    void giveUp(Entry& entry, const Error& error);
    void step();

    HYSourceRepository& repository_;
    const SourceLoader::Options options_;
    QList<Entry> entries_;
    QSet<QString> takenNames_;
    LoadedSources result_;
    qsizetype steps_ = 0;
};

} // namespace vela
