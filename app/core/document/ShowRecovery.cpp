#include "app/core/document/ShowRecovery.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/document/HYDocument.h"
#include "app/core/document/ShowChanges.h"
#include "app/core/document/ShowSaver.h"
#include "app/core/show/HYShowController.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

namespace {

constexpr Seconds BetweenCopies(30);
// How long an end may wait for the user's own disk, and for that of the show.
constexpr Seconds LongestWrite(5), LongestMark(1);
const QString recovery = QStringLiteral("recovery"); // a subject of troubles

QString reasonOf(const Error& error) {
    const bool isFull = error.is(PosixErrorDomain, ENOSPC);
    return isFull ? QStringLiteral("The disk of your home folder is full.") : error.localizedDescription();
}

} // namespace

struct ShowRecovery::State {
    std::mutex mutex;
    Block wish; // guarded by it
    // Whether there is a copy, and whether it has all that was to be in it. Only these are read by others without it.
    std::atomic<bool> isThere = false, isLatest = false;
    QString folder; // empty without a copy
    std::optional<WorkingFolderClaim> claim;
    QVariantMap written;

    // What was there before stays until then.
    Result<void> write(ShowContents contents) {
        if (folder.isEmpty()) {
            const auto made = RecoveryCopy::makeFolder();
            if (!made) return made.error();
            folder = *made;
            claim.emplace(folder);
        }
        if (written == contents.propertyList) return {};
        MediaProgress progress;
        const auto stored = ShowPackage(folder + "/Show." + ShowPackage::Extension).store(contents, progress);
        if (!stored) return stored.error();
        written = contents.propertyList;
        isThere = true;
        return {};
    }
    void remove() {
        if (!folder.isEmpty()) (void)removeItem(folder);
        isThere = false;
        folder.clear();
        claim.reset();
        written.clear();
    }
};

ShowRecovery::ShowRecovery(HYDocument& document) : document_(document), state_(std::make_shared<State>()) {}

void ShowRecovery::takeOver(const RecoveryCopy& copy) {
    state_->folder = copy.folder;
    state_->claim.emplace(copy.folder);
    state_->isThere = true;
    isKept_ = true;
}

void ShowRecovery::begin() {
    timer_ = Timer(Queue::main(), BetweenCopies, [this] { update(); });
}

void ShowRecovery::update() {
    requireMainThread();
    if (document_.isClosed()) return;
    // What is being saved is not safe before the save has ended. Of a kiosk that ignores its changes nobody wants a
    // copy but who doesn't wait for that.
    const ShowSaver& saver = document_.saver();
    std::optional<ShowContents> contents;
    if (!document_.ignoresChanges() || saver.hasLeft()) contents = document_.changes().contents();
    const auto troubles = document_.showController->troubles();
    if (!contents || !(saver.isSaving() || document_.changes().areThere(&*contents)))
        return setWish([state = state_.get(), troubles] {
            state->remove();
            troubles->withdraw(recovery);
        });
    const RecoveryCopy copy{.package = ShowPackage(document_.fileURL().toLocalFile()),
                            .document = document_.fileURL(),
                            .fingerprint = document_.saver().fingerprint()};
    setWish([state = state_.get(), files = document_.fileRepository, marks = marks_, copy,
             contents = std::move(*contents), troubles] {
        const auto written = state->write(copy.withNote(contents));
        state->isLatest = bool(written);
        troubles->tell(recovery, {.text = written ? "" : "A crash would lose the latest changes",
                                  .advice = reasonOf(written.error())});
        if (!written) return velaLog(LogSaving, 1, "No recovery copy: " + written.error().localizedDescription());
        marks.async([files, folder = state->folder] { files->keepCopiesFor(folder); });
    });
}

void ShowRecovery::setWish(Block wish) {
    {
        std::lock_guard lock(state_->mutex);
        std::swap(state_->wish, wish);
    }
    if (wish) return; // who was to carry that one out takes the new one
    queue_.async([state = state_] {
        std::unique_lock lock(state->mutex);
        const Block wanted = std::exchange(state->wish, {});
        lock.unlock();
        wanted();
    });
}

bool ShowRecovery::finishWriting() const {
    if (!endsInTime(queue_, LongestWrite)) return false;
    endsInTime(marks_, LongestMark);
    return true;
}

bool ShowRecovery::keep() {
    update();
    const bool isOver = finishWriting();
    isKept_ = state_->isThere; // an older one is better than none
    return isKept_ && isOver && state_->isLatest;
}

void ShowRecovery::keepLast() {
    if (isKept_ && timer_.isActive()) update();
    timer_ = {};
}

bool ShowRecovery::end() {
    timer_ = {};
    if (!isKept_) setWish([state = state_.get()] { state->remove(); });
    // The next launch may take the copy, though a save that hangs with its disk still holds the show: such threads keep
    // all that the program has open, even when that has ended.
    queue_.async([state = state_] { state->claim.reset(); });
    finishWriting();
    return isKept_ && state_->isThere; // it may have been saved since
}

} // namespace vela
