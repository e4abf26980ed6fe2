#pragma once

#include "app/base/files/WorkingFolderClaim.h"
#include "app/core/document/RecoveryCopy.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYDocument;

// Keeps a recovery copy of one show while that has changes which are not saved, at most half a minute old. Main thread.
class ShowRecovery {
public:
    explicit ShowRecovery(HYDocument& document);
    // Goes on with a copy that was left, for a show that is read from it. Until that runs the copy stays as it is. It
    // is left again when the show closes before the user was asked about that, as when he quits while it is being read.
    void takeOver(const RecoveryCopy& copy);

    void begin();
    // Writes what has changed, or removes the copy when all is saved. Returns at once.
    void update();
    // Writes what has changed, and leaves it for the next launch when the show closes. False when there is nothing to
    // keep, or that fails: then an older copy is left, if there is one. This and `end` wait for a disk only for some
    // seconds.
    bool keep();
    // Whoever closes the show is asked anew, so what `keep` was called for counts no more.
    void askAnew() { isKept_ = false; }
    // For quitting, while the outputs still run, as the copy notes which do. Writes what has changed since `keep`, for
    // the last time, and returns at once.
    void keepLast();
    // The show closes: removes the copy unless it is to be kept, and tells whether it is.
    bool end();

private:
    struct State;
    // Has the copy written or removed. Only the latest wish counts, as others would pile up while the disk hangs.
    void setWish(Block wish);
    bool finishWriting() const; // false when that takes too long

    HYDocument& document_;
    const std::shared_ptr<State> state_; // the queue's
    const Queue queue_{QStringLiteral("Recovery"), Queue::Serial, Queue::Quality::Utility};
    // Marks the media that belong to the copy. They may lie on the show's disk, for which the copy must not wait.
    const Queue marks_{QStringLiteral("Recovery marks"), Queue::Serial, Queue::Quality::Utility};
    Timer timer_;
    bool isKept_ = false;
};

} // namespace vela
