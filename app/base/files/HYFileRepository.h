#pragma once

#include "app/base/files/HYFileReference.h"
#include "app/base/files/PackageMedia.h"
#include "app/base/files/WorkingFolderClaim.h"
#include "platform/threads/Queue.h"

#include <QHash>
#include <QSet>
#include <list>

namespace vela {

// The media store of one show: all its file references, by identifier. The show's own copies lie in a private working
// folder on the volume of the document, so that saving and opening only link them into and out of the package. The
// folder goes when the document closes; one that a crash has left goes when the next is made beside it, unless it
// belongs to a recovery copy of the show. Safe from any thread.
class HYFileRepository : public Object {
public:
    HYFileRepository() = default;
    ~HYFileRepository() override;

    Property<QUrl> mediaFolderURL{this, "mediaFolderURL"}; // a base for relative paths; may be empty
    QUrl tempFolderURL() const;                            // the working folder; empty until one is needed
    QUrl documentURL() const;                              // empty for a show that was never saved

    // The document calls this before it is read, and whenever it was saved to or moved to its own place, also the same
    // as before. The working folder follows it to its volume, with the copies that can be linked there.
    void documentDidChangeFileURL(const QUrl& url);
    // Follows a show that runs, in two steps: any thread makes the links, and the block that this answers does
    // the rest on the main one. `written` is what the package holds now.
    Block followDocument(const QUrl& url, const QList<PackageMedium>& written);

    Ref<HYFileReference> addFileReferenceWithFileURL(const QUrl& url, HYFileReferenceMode mode);
    // Copied into the document. None when the data can't be written or the name is no plain file name.
    Ref<HYFileReference> addFileReferenceWithData(const QByteArray& data, const QString& filename);
    Ref<HYFileReference> fileReferenceForIdentifier(const QString& identifier) const;

    // What a save needs of these files: their entries for a document at that place, the copies that its package is to
    // hold, and the names of those that the user has removed. It looks at no disk.
    struct StoredFiles {
        QVariantList references;
        QList<PackageMedium> copies;
        QStringList removed;
    };
    StoredFiles storedFiles(const QSet<QString>& identifiers, const QUrl& document) const;
    // The working copies then outlive a program that ends, for as long as there is something at that path.
    void keepCopiesFor(const QString& path);
    // For a show that is read from such a recovery copy: takes over what it had, by the names in a package.
    void takeOverCopies(const QVariantMap& paths);
    // The show has closed. Nobody asks for its copies any more.
    void close(bool keepsCopies);
    bool isClosed() const { return isClosed_; }
    // Whether files are being copied into the show at this moment, and how far that is. A save waits for them.
    bool isTakingCopies(MediaProgress* progress = nullptr) const;
    // Takes in stored references, with their copies from that package and from nowhere else. Entries that make no
    // sense, and those that are here already, are skipped.
    void addFileReferencesFromPropertyList(const QVariantList& list, const QUrl& originalDocumentURL);
    // Takes in a file from the pasteboard. Its copy may still lie in the working folder of the show that it came from.
    void addPastedFileReference(QVariantMap pasted);

private:
    friend class HYFileReference;

    // Copies the file into the working folder, under that name or the next free one, and answers its path.
    Result<QString> takeCopy(const QString& path, const QString& name);
    // Where one can be put.
    Result<QString> placeForCopy(const QString& name);
    QString workingFolder();
    void moveTempFolderToTempFolderOnVolumeWithURL(const QUrl& url);
    Block linkToVolumeOf(const QUrl& document, const QList<PackageMedium>& written);
    QHash<QString, QUrl> linkCopies(const QString& document);
    void pointAtCopies(const QHash<QString, QUrl>& links, const QList<PackageMedium>& written);
    void removeFormerFolders();
    void addStoredReference(const QVariantMap& stored, const QUrl& package, bool isPasted);
    QString fetchCopy(const QString& from, const QString& name);
    void add(const Ref<HYFileReference>& reference);
    QList<Ref<HYFileReference>> allReferences() const;
    QList<Ref<HYFileReference>> copiedReferences() const;

    // Held while files are put into the working folder or taken from it. Taken before the other.
    std::recursive_mutex folderMutex_;
    QStringList formerFolders_; // hold copies that have not followed yet
    std::list<WorkingFolderClaim> claims_;
    // Held briefly, so that a lookup never waits for a disk.
    mutable std::mutex fileReferencesLock_;
    QHash<QString, Ref<HYFileReference>> fileReferences_;
    std::atomic<bool> isClosed_ = false;
    QVariantMap leftCopies_;
    QHash<QString, QUrl> packaged_; // by names in the package: the own copies that are stored there, too
    QString tempFolder_;
    QUrl documentURL_;
};

} // namespace vela
