#pragma once

#include "app/core/document/HYDocument.h"
#include "app/core/document/ShowPackage.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Queue.h"

#include <deque>

namespace vela {

// Saves one show, one save after the other. The main thread only gathers what is to be stored; media, lists and the
// package are written away from it. A save waits for files that are still being copied into the show, unless their disk
// has stopped to answer. Main thread.
class ShowSaver {
public:
    // Fails with ECANCELED when the user has decided against it, or when the show has closed.
    using Completion = std::function<void(const Result<void>&)>;

    explicit ShowSaver(HYDocument& document) : document_(document) {}

    void save(const QUrl& url, HYDocument::SaveOperation operation, Completion completion);
    void saveAsTemplate(const QUrl& url, const QString& description, Completion completion);
    bool isSaving() const { return !saves_.empty(); }
    // Waits for what is being written, for a show that closes. False when its disk has stopped to answer.
    bool finishWriting() const;
    // Whether the disk that it writes to does not answer now; after so many seconds of that, nobody has to wait.
    bool isDiskSilent() const;
    static constexpr int LongestSilence = 10;

    // What the package held when the show was read. A save asks before it replaces anything else.
    const QByteArray& fingerprint() const { return fingerprint_; }
    void setFingerprint(const QByteArray& fingerprint) { fingerprint_ = fingerprint; }

private:
    struct Save {
        ShowPackage package;
        std::optional<HYDocument::SaveOperation> operation; // none for a template
        QString description;
        Completion completion;
        int identifier = 0;     // the stored show's
        bool isInPlace = false; // goes wherever the show is stored when its turn comes, and replaces only that
    };
    using SaveRef = std::shared_ptr<Save>;

    void append(Save save);
    void begin(const SaveRef& save);
    void waitForCopies(const SaveRef& save);
    void write(const SaveRef& save);
    ShowContents gather(Save& save);
    void adopt(const Save& save, const QByteArray& fingerprint, const Block& followDocument);
    void end(SaveRef save, const Result<void>& result);
    void showProgress();

    HYDocument& document_;
    const Queue queue_{QStringLiteral("Saving"), Queue::Serial, Queue::Quality::UserInitiated};
    std::deque<SaveRef> saves_; // the first one is under way
    std::shared_ptr<MediaProgress> progress_;
    Timer progressTimer_;
    qint64 copiedBytes_ = 0; // of those files, and when that grew last
    Clock::time_point grewAt_;
    QByteArray fingerprint_;
};

} // namespace vela
