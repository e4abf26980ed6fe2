#pragma once

#include "platform/data/FileLooks.h"
#include "platform/object/Property.h"
#include "platform/object/Result.h"

#include <QDateTime>
#include <QUrl>

namespace vela {

class HYFileRepository;
struct MediaCopy;

// How a show keeps a file. The numbers are stored.
enum HYFileReferenceMode : qint64 { HYFileReferenceModeAbsolutePath = 0, HYFileReferenceModeCopiedIntoDocument = 1 };
enum HYFileStatus {
    HYFileStatusMissing = 0,
    HYFileStatusFoundAtFallback = 1,
    HYFileStatusFound = 2,
    HYFileStatusSilent = 3, // its volume does not answer; changes by itself when it does
};

// One media file of a show: where it came from, where it can be opened now, and whether the show has a copy of its own.
// Nobody keeps a path: users keep the reference and ask for `fileURL` whenever they open the file. Disks come and go at
// any time, so the program looks for all that are in use every few seconds; who observes the status hears of it. Made
// by the show's HYFileRepository. Changed on the main thread or while the show is read; read from any thread.
class HYFileReference : public Object {
public:
    // A new reference, which takes its copy if the mode asks for one; a folder always stays where it is. Copies are
    // made in the background, and the original serves until its copy is there.
    HYFileReference(const Ref<HYFileRepository>& repository, const QUrl& fileURL, HYFileReferenceMode mode);
    // None when the dictionary names no file, or has no identifier that can be a file name. One that is copied into the
    // document has no `fileURL` until the repository has found its copy.
    static Ref<HYFileReference> withDictionaryRepresentation(const Ref<HYFileRepository>& repository,
                                                             const QVariantMap& dictionary);
    HYFileReference(const Ref<HYFileRepository>& repository, const QVariantMap& dictionary); // for the function above

    Property<QString> identifier{this, "identifier"}; // never changes
    Property<QString> UTI{this, "UTI"};
    Property<QString> filename{this, "filename"}; // of the original
    Property<QUrl> fileURL{this, "fileURL"};
    Property<QUrl> originalURL{this, "originalURL"};
    // Where the show's own copy lies, also while it can't be read; empty until there is one.
    Property<QUrl> ownCopy{this, "ownCopy"};
    Property<QString> documentRelativePath{this, "documentRelativePath"};
    Property<QString> mediaFolderRelativePath{this, "mediaFolderRelativePath"};
    // Assigning another mode checks the status, and takes a copy if it asks for one.
    Property<HYFileReferenceMode> referenceMode{this, "referenceMode", HYFileReferenceModeAbsolutePath,
                                                &HYFileReference::referenceModeWasStored};
    Property<HYFileStatus> fileStatus{this, "fileStatus", HYFileStatusMissing};
    // The show should have a copy of its own and has none, nor is one being made.
    Property<bool> lacksCopy{this, "lacksCopy"};
    // Goes up when another file has taken its place, as one that was exported anew, and is whole.
    Property<int> edition{this, "edition"};

    // Looks for the file where the mode expects it, then beside the document and where it came from.
    HYFileStatus checkFileStatus(Seconds patience = briefPatience);
    // Whether the user has chosen the file in this program. What a stored show names may be any file of the user, which
    // is played, but never copied into the show.
    std::atomic<bool> wasChosenHere = true;
    // Whether it belongs to a show. Nothing can be set of one that doesn't, such as the last recording.
    bool isOfShow() const { return !fileRepository_.expired(); }
    // Whether the file was found, and did answer, at the last check.
    bool canBeOpened() const;
    qint64 fileSize() const; // 0 when it is not known
    // Where to read it now: the original stands in for a copy whose volume does not answer.
    QString pathToRead(Seconds patience = briefPatience) const;
    // Relocates: the identifier stays, and a reference that is copied into the document copies the new file.
    void setOriginalURL(const QUrl& url, HYFileReferenceMode mode); // only tests call it

    QString filenameInBundle() const;         // the identifier with the extension of the file
    bool canOpenOriginalURL() const;          // also where it lies beside the document
    QString originalToRead() const;           // beside the document when it is played from there
    QString referencedLocationString() const; // nobody calls it yet
    bool revealInFinder() const;              // false when the original is gone
    // The show's own copy lies there from now on.
    void useOwnCopy(const QUrl& copy, Seconds patience = briefPatience);
    // Copies that file into the package that the show has now. Until the copy is there it is played from where it was.
    void takeCopyOf(const QUrl& file);
    // Unless a save still waits for it.
    void endCopying() { copyUnderWay_.store({}); }
    // The copy that is being made; null without one.
    std::shared_ptr<const MediaCopy> copyUnderWay() const { return copyUnderWay_.load(); }

    // With the keys that it was restored from and does not know.
    QVariantMap dictionaryRepresentation() const;
    QVariantMap dictionaryRepresentationForPasteboard() const;
    // What a document at that place stores, with the way from there to the original.
    QVariantMap dictionaryRepresentationInDocument(const QUrl& document) const;
    // Keeps the way to the original right. Called while the repository still has the place before.
    void documentWillMoveTo(const QUrl& document);
    // Where the original was found last; else where it would lie beside the document, which may have moved with it.
    QString pathOfOriginal() const;
    // The original lies there now. Called also while the repository still has the document's place before.
    void originalDidMove(const QString& place);
    QString description() const override;

protected:
    void setup() override;

private:
    struct Place {
        QUrl url;
        HYFileStatus status;
        bool operator==(const Place& other) const = default;
    };
    struct Look {
        QString path;
        qint64 size = 0;
        QDateTime changed;
        bool operator==(const Look& other) const = default;
    };
    Place expectedPlace() const;
    Place find(Seconds patience, const std::function<void(const Place&)>& late = {}) const;
    void lookAgain();
    bool wasReplaced(const Place& found);

    void referenceModeWasStored();
    void applyReferenceMode();
    void copyDidEnd(const QUrl& file, const Result<QString>& copy);
    HYFileStatus take(const Place& place);
    QString pathBesideDocument() const;
    void updateRelativePaths();

    const Weak<HYFileRepository> fileRepository_;
    const QVariantMap originalRepresentation_;
    std::atomic<HYFileReferenceMode> appliedMode_{HYFileReferenceModeAbsolutePath};
    std::atomic<std::shared_ptr<MediaCopy>> copyUnderWay_;
    Look seen_, known_; // of `lookAgain`: the file at the last look, and that of this edition
};

// The way from the folder `basePath` to `path`, with ".." as needed; `path` itself when they share only the root.
QString relativePathRepresentationToPath(const QString& path, const QString& basePath);
// False also for one that does not answer.
bool isReadableFile(const QString& path);

} // namespace vela
