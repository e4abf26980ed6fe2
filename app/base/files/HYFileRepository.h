#pragma once

#include "app/base/files/HYFileReference.h"
#include "app/base/files/PackageMedia.h"
#include "app/base/files/WorkingFolderClaim.h"
#include "platform/threads/Queue.h"

#include <QHash>
#include <QSet>
#include <list>

namespace vela {

// The media store of one show: all its file references, by identifier. A stored show has its own copies in its package:
// each is written there once, in the background, and no save touches it. What a show has that was never saved, or can't
// be written, lies in a working folder among the user's data, and so does what came as data: the next save puts it into
// the package. The folder goes when the show closes; one that a crash has left goes when the next is made beside it,
// unless it belongs to a recovery copy of the show. Safe from any thread.
class HYFileRepository : public Object {
public:
    HYFileRepository() = default;
    ~HYFileRepository() override;

    Property<QUrl> mediaFolderURL{this, "mediaFolderURL"}; // a base for relative paths; may be empty
    QUrl tempFolderURL() const;                            // the working folder; empty until one is needed
    QUrl documentURL() const;                              // empty for a show that was never saved

    // The document calls this before it is read, and when it has moved: alone, or with its films.
    void documentDidChangeFileURL(const QUrl& url);
    // The show was saved there, and its package holds these now, or gets them. From now on all is copied there that the
    // show was just copying into the one before. Main thread.
    void documentWasSaved(const QUrl& url, const QList<PackageMedium>& media);

    // For the path of a copy of the show's own, which scripts read, the reference that has it.
    Ref<HYFileReference> addFileReferenceWithFileURL(const QUrl& url, HYFileReferenceMode mode);
    // Copied into the document. None when the data can't be written or the name is no plain file name.
    Ref<HYFileReference> addFileReferenceWithData(const QByteArray& data, const QString& filename);
    Ref<HYFileReference> fileReferenceForIdentifier(const QString& identifier) const;

    // What a save needs of these files: their entries for a document at that place, and the copies that its package is
    // to hold. It looks at no disk.
    struct StoredFiles {
        QVariantList references;
        QList<PackageMedium> copies;
    };
    StoredFiles storedFiles(const QSet<QString>& identifiers, const QUrl& document) const;
    // The working copies then outlive a program that ends, for as long as there is something at that path.
    void keepCopiesFor(const QString& path);
    // For a show that is read from such a recovery copy: takes over what it had, by the names in a package.
    void takeOverCopies(const QVariantMap& paths);
    // The show has closed. Unless they are to be kept, its working folders go, and of the copies that it has put into
    // packages those that no document there has ever named: until now undo may have needed them, also in a package that
    // the show had before a "Save As". All others stay there for good: somebody may have the show open, or a copy of it
    // with changes that are not saved, on whatever computer.
    void close(bool keepsCopies);
    // The document in that package names these files from now on. The show uses no others, so it copies only those that
    // are on the clipboard. Marks those that have no copy yet and can get one, also when the show uses them again after
    // an undo.
    void documentWillName(QList<PackageMedium>& media, const QString& package);
    // The clipboard names it, and may do so for as long as the program runs.
    void clipboardMayNeed(const QString& identifier);
    // For a program that ends: waits a moment until what closed shows had is gone.
    static void finishRemoving();
    bool isClosed() const { return isClosed_; }
    // Whether files are being copied into the show at this moment.
    bool isTakingCopies() const;
    // Takes in stored references, with their copies from that package and from nowhere else. Entries that make no
    // sense, and those that are here already, are skipped.
    void addFileReferencesFromPropertyList(const QVariantList& list, const QUrl& originalDocumentURL);
    // Takes in a file from the pasteboard. Its copy may still lie in the working folder of the show that it came from.
    void addPastedFileReference(QVariantMap pasted);

private:
    friend class HYFileReference;

    // Copies the file into the package that the show has now, away from the caller, and tells the main thread where it
    // lies then. The copying ends when it is not `held` any more.
    void takeCopy(const QString& path, const QString& name, qint64 bytes, const std::weak_ptr<MediaCopy>& held,
                  std::function<void(const Result<QString>&)> done);
    Result<QString> putCopy(const QString& path, const QString& package, const QString& name,
                            const std::weak_ptr<MediaCopy>& held);
    Queue queueForCopying(const QString& path, const QString& package, qint64 bytes);
    void moveTo(const QUrl& url);
    void followOriginals(const QString& packageBefore, const QString& packageNow);
    // Whether a document in that package names the copy, or the clipboard.
    bool mayOthersNeed(const QString& name, const QString& package) const;
    // For whoever has the lock.
    bool isOnClipboard(const QString& name) const;
    bool isNamedAnywhere(const QString& name) const;
    Result<QString> workingFolder();
    // Null when no copy is to be looked for.
    Ref<HYFileReference> addStoredReference(const QVariantMap& stored, bool wasChosenHere);
    void findStoredCopy(HYFileReference& reference, const QString& package);
    void fetchCopy(HYFileReference& reference, const QStringList& places);
    void add(const Ref<HYFileReference>& reference);
    QList<Ref<HYFileReference>> allReferences() const;

    std::mutex folderMutex_; // held while working folders are made or kept. Taken before the other
    std::list<WorkingFolderClaim> claims_;
    // Held briefly, so that a lookup never waits for a disk.
    mutable std::mutex fileReferencesLock_;
    QHash<QString, Ref<HYFileReference>> fileReferences_;
    QSet<QString> placed_, named_;    // copies in packages: those that this show has put there, and that documents name
    QSet<QString> onClipboard_;       // identifiers
    QHash<QByteArray, Queue> queues_; // that copy
    std::atomic<bool> isClosed_ = false;
    QVariantMap leftCopies_;  // those of a recovery copy
    QStringList savedCopies_; // in the working folder, which the package has, too
    QString tempFolder_;
    QUrl documentURL_;
};

} // namespace vela
