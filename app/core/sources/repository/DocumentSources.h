#pragma once

#include "app/core/sources/repository/SourceLoader.h"

namespace vela {

class HYSourceTemplate;
class Show;

// The sources that a show makes itself: placeholders, stock media, and what is pasted or added by command. It keeps
// nothing, so make one where it is needed: `DocumentSources(*show).placeholderSourceForLetter("A")`. On the main
// thread, or the one that reads the show.
class DocumentSources {
public:
    explicit DocumentSources(Show& show) : show_(show) {}

    // The placeholder "C" for "hyIn_VideoSourceCImage". Null for inputs without a letter.
    Ref<HYSource> defaultSourceForInputKey(const QString& inputKey) const;
    // The hidden source that shows the letter, made on first use. Null unless it is one character, and when the
    // placeholder's composition is not installed.
    Ref<HYSource> placeholderSourceForLetter(const QString& letter) const;

    // For paste, drop, duplicate and remote control: brings along the files, and what the sources draw with, adds and
    // groups all in one batch, and announces the new ones. Undo removes them. `sources` are those of the list alone.
    LoadedSources addSourcesFromPropertyList(const QVariantList& list) const;
    // What this takes in another show: the sources of those identifiers, then all that they draw with.
    QVariantList pasteboardPropertyLists(const QStringList& identifiers) const;
    // The same as one dictionary, for a drag.
    static QVariantMap pasteboardPropertyListOf(const HYSource& source);
    // What was copied from another show, with new identifiers for files that are others here: one that was relocated
    // keeps its own, also in shows that were made of this one.
    QVariant withFilesApart(QVariant copied) const;
    // References that can't be restored are logged and skipped.
    void addFileReferencesFromPropertyListArray(const QVariantList& references) const;

    // The source that the user has picked, with a name of its own. Null when the template makes none.
    Ref<HYSource> addSource(const HYSourceTemplate& picked, const QString& groupIdentifier = {}) const;
    // Makes and inserts a source from the first template with that type identifier. Null when there is none, or it
    // makes nothing.
    Ref<HYSource> addSourceWithTypeIdentifier(const QString& typeIdentifier) const;
    // The files that the user chose, as one step of undo. The mask is that of `SourceLoader::createSourcesWithURLs`.
    QList<Ref<HYSource>> addMediaSources(const QList<QUrl>& urls, unsigned mask,
                                         const QString& groupIdentifier = {}) const;

    // One source for each file of the application's stock, before a show's own are read. A file's source has the same
    // identifier in every show and at every opening, so groups and layers find it again: it follows from the path, so
    // these files keep their names. The function is for progress.
    void addStockMediaSources(const std::function<void()>& didAddEntry = {},
                              const QString& folder = stockMediaFolder()) const;
    static QString stockMediaFolder();

private:
    Show& show_;
};

// Holds the number of a placeholder's letter, 0 for "A".
inline const QString HYPlaceholderLetterInputKey = QStringLiteral("hyGroup_Content__Key");

} // namespace vela
