#pragma once

#include "app/base/files/HYFileReference.h"
#include "app/base/files/WorkingFolderClaim.h"

#include <QHash>
#include <QSet>
#include <list>

namespace vela {

// The media store of one show: all its file references, by identifier. The show's own copies lie in a private working
// folder on the volume of the document, so that saving and opening only link them into and out of the package. The
// folder goes with the store; one that a crash has left goes when the next is made beside it. Safe from any thread.
class HYFileRepository : public Object {
public:
    HYFileRepository() = default;
    ~HYFileRepository() override;

    Property<QUrl> mediaFolderURL{this, "mediaFolderURL"}; // a base for relative paths; may be empty
    QUrl tempFolderURL() const;                            // the working folder; empty until one is needed
    QUrl documentURL() const;                              // empty for a show that was never saved
    static QString pathToFileRepositoryInDocument(const QUrl& package);

    // The document calls this before it is read, and whenever it was saved to or moved to its own place, also the same
    // as before. The working folder follows it to its volume.
    void documentDidChangeFileURL(const QUrl& url);

    Ref<HYFileReference> addFileReferenceWithFileURL(const QUrl& url, HYFileReferenceMode mode);
    // Copied into the document. None when the data can't be written or the name is no plain file name.
    Ref<HYFileReference> addFileReferenceWithData(const QByteArray& data, const QString& filename);
    Ref<HYFileReference> fileReferenceForIdentifier(const QString& identifier) const;

    // The document's "fileReferences" for these identifiers. Their copies are put into the fresh package at
    // `documentLocation`, unless that is empty. A copy that is lost already is reported to the user and the save goes
    // on; one that is there and can't be written fails it, so that the package before stays.
    Result<QVariantList> propertyListRepresentationWithSavingDependencies(const QSet<QString>& identifiers,
                                                                          const QUrl& documentLocation);
    // Takes in stored references, with their copies from that package and from nowhere else. Entries that make no
    // sense, and those that are here already, are skipped.
    void addFileReferencesFromPropertyList(const QVariantList& list, const QUrl& originalDocumentURL);
    // The same for one from the pasteboard. Its copy may still lie in the working folder of the show that it came from.
    void addPastedFileReference(QVariantMap pasted);

private:
    friend class HYFileReference;

    // Copies the file into the working folder, under that name or the next free one, and answers its path.
    Result<QString> takeCopy(const QString& path, const QString& name);
    // Where one can be put.
    Result<QString> placeForCopy(const QString& name);
    QString workingFolder();
    void moveTempFolderToTempFolderOnVolumeWithURL(const QUrl& url);
    void gatherCopies();
    void addStoredReference(const QVariantMap& stored, const QUrl& package, bool isPasted);
    void fetchCopy(HYFileReference& reference, const QString& from);
    void add(const Ref<HYFileReference>& reference);
    QList<Ref<HYFileReference>> copiedReferences() const;

    // Held while files are put into the working folder or taken from it. Taken before the other.
    std::recursive_mutex folderMutex_;
    QStringList formerFolders_; // hold copies that have not followed yet
    std::list<WorkingFolderClaim> claims_;
    // Held briefly, so that a lookup never waits for a disk.
    mutable std::mutex fileReferencesLock_;
    QHash<QString, Ref<HYFileReference>> fileReferences_;
    QString tempFolder_;
    QUrl documentURL_;
};

} // namespace vela
