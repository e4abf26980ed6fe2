#pragma once

#include "app/core/document/HYDocument.h"
#include "app/core/document/OpenPackage.h"
#include "app/core/document/ShowPackage.h"
#include "platform/threads/Queue.h"

#include <QDateTime>
#include <QHash>
#include <QPointer>
#include <QWidget>
#include <deque>

namespace vela {

// Saves one show, one save after the other. The main thread only gathers what is to be stored; media, lists and the
// package are written away from it. The document is written at once. It names the originals of files that are still
// being copied into the show, and is written again when they are in; only then is the save over, however long that
// takes. Each package gets copies of its own, wherever the show is saved meanwhile. Main thread.
class ShowSaver {
public:
    // Fails with ECANCELED when the user has decided against it, or when the show has closed.
    using Completion = std::function<void(const Result<void>&)>;

    explicit ShowSaver(HYDocument& document) : document_(document) {}

    void save(const QUrl& url, HYDocument::SaveOperation operation, Completion completion);
    void saveAsTemplate(const QUrl& url, const QString& description, Completion completion);
    // Also until the user has read which films could not be saved: what the show still has of them goes with it.
    bool isSaving() const { return !saves_.empty() || !awaiting_.empty() || notice_; }
    // Whether the show closes without waiting for the saves that are under way now, since a copy is kept. They go on
    // until then, as the user may still call it off. Later ones are waited for.
    void leave(bool leaves);
    bool hasLeft() const; // one that is still under way
    // Waits for what is being written, for a show that closes. False when nobody waits for that, or its disk has
    // stopped to answer.
    bool finishWriting();
    // For how long a disk that it waits for has not answered; after so many seconds of that, nobody has to wait.
    Seconds diskSilence() const;
    static constexpr int LongestSilence = 10;

    // The show is being read, and belongs in that package, which held this then. A save asks before it replaces
    // anything else. From now on the show follows its package, and tells when another program has saved into it. Any
    // thread.
    void didOpen(const ShowPackage& package, const QByteArray& fingerprint);
    const QByteArray& fingerprint() const { return fingerprint_; }
    // Whether another program had saved into the package by the last look, some seconds ago.
    bool isOutdated() const { return isOutdated_; }
    // Whether the package or its document was gone by then, though its disk is there: nobody has the show but who has
    // it open.
    bool isDeleted() const { return isDeleted_; }
    // The show has just been read. Films may be on their way into it, as when it was saved last: that save is not over.
    void goOn();

private:
    struct Save {
        ShowPackage package;
        std::optional<HYDocument::SaveOperation> operation; // none for a template
        QString description;
        Completion completion;
        int identifier = 0;     // the stored show's
        bool isInPlace = false; // goes wherever the show is stored when its turn comes, and replaces only that
        ShowContents contents;
        QList<PackageMedium> onTheirWay; // it names their originals, and holds their copies into its package
        bool isAgain = false;            // its document is written once more, with these
        bool isLeft = false;             // nobody waits for it when the show closes
    };
    using SaveRef = std::shared_ptr<Save>;
    struct Stored {
        QDateTime written;
        QByteArray fingerprint; // empty when there is none
        bool isGone = false;
    };

    void append(Save save);
    void begin(const SaveRef& save);
    void write(const SaveRef& save);
    void askAboutOtherChanges(const SaveRef& save);
    void tellOfLostMedia(const QStringList& names);
    void gather(Save& save);
    void gatherAgain(Save& save) const;
    void adopt(Save& save, const QByteArray& fingerprint, std::shared_ptr<OpenPackage> opened);
    void end(SaveRef save, const Result<void>& result);
    void passSilentDisk();
    // For a show that has closed: no save goes on. What is being written may still come to its end.
    void giveUp();
    void await(const SaveRef& save);
    void holdCopies(Save& save) const;
    void awaitCopies();
    void writeAgain(SaveRef save);
    void use(std::shared_ptr<OpenPackage> package);
    void followPackage();
    void lookAtStored();
    void didLook(const std::optional<Stored>& now, const QByteArray& fingerprint);
    void startProgress();
    void showProgress();
    const Queue& queueFor(const Save& save);
    void stopProgress();

    HYDocument& document_;
    QHash<QString, Queue> queues_;  // by the paths of packages, so that nobody waits for another's disk
    std::deque<SaveRef> saves_;     // the first one is under way
    std::vector<SaveRef> awaiting_; // written, but for files that are still being copied; one for each package
    std::shared_ptr<MediaProgress> progress_;
    Timer progressTimer_, copiesTimer_;
    Seconds silence_{0};       // for which others have waited for the disk of the first save
    QPointer<QWidget> notice_; // of lost films
    QByteArray fingerprint_;
    std::shared_ptr<OpenPackage> package_;
    Timer followTimer_, storedTimer_;
    Stored stored_; // as it was at the last look since it was saved here
    bool isLooking_ = false, isOutdated_ = false, isDeleted_ = false;
};

} // namespace vela
