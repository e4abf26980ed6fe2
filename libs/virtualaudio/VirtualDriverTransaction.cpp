#include "libs/virtualaudio/VirtualDriverTransaction.h"

#include "libs/virtualaudio/HYAudioVirtualDriverComLink.h"
#include "libs/virtualaudio/HYSharedSemaphore.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <cerrno>
#include <condition_variable>

namespace vela {

namespace {

// Waits for the driver's answer to one request.
class Reply {
public:
    Reply(const QString& ok, const QString& deny) : tokens_{observe(ok, true), observe(deny, false)} {}

    // 0, or what the wait ended with.
    long wait(Seconds patience) {
        std::unique_lock lock(state_->mutex);
        const bool came = state_->changed.wait_for(lock, clockSpan(patience), [this] { return state_->answer >= 0; });
        return came ? 0 : ETIMEDOUT;
    }
    bool isOk() const {
        std::lock_guard lock(state_->mutex);
        return state_->answer == 1;
    }

private:
    struct State {
        std::mutex mutex;
        std::condition_variable changed;
        int answer = -1;
    };

    Token observe(const QString& name, bool isOk) {
        return HYAudioVirtualDriverComLink_RegisterCallbackForNotification(
            name, [state = state_, isOk](const QString& name, pid_t) {
                velaLog(LogAudio, 3, QStringLiteral("Received %1").arg(name));
                std::lock_guard lock(state->mutex);
                state->answer = isOk;
                state->changed.notify_all();
            });
    }

    const std::shared_ptr<State> state_ = std::make_shared<State>();
    const Token tokens_[2];
};

} // namespace

VirtualDriverTransaction::Outcome VirtualDriverTransaction::run(Seconds patience, Semaphore semaphore,
                                                                const Block& change, const Block& afterwards) {
    const QByteArray turn = HYSharedSemaphoreName_VirtualAudioDriverComLink;
    if (semaphore == Create) HYSharedSemaphoreCreate(turn);
    const bool hasTurn = HYSharedSemaphoreWait(turn) == 0;
    Outcome outcome = Done;

    Reply lock(HYAudioVirtualDriverComLinkClientInfoLockRequireReplyOK,
               HYAudioVirtualDriverComLinkClientInfoLockRequireReplyDeny);
    Reply release(HYAudioVirtualDriverComLinkClientInfoLockReleaseReplyOK,
                  HYAudioVirtualDriverComLinkClientInfoLockReleaseReplyDeny);
    HYAudioVirtualDriverComLink_PostNotification(HYAudioVirtualDriverComLinkClientInfoLockRequireRequest);
    timeout = lock.wait(patience);
    if (!lock.isOk()) {
        outcome = NoLock;
    } else {
        change();
        HYAudioVirtualDriverComLink_PostNotification(HYAudioVirtualDriverComLinkClientInfoLockReleaseRequest);
        timeout = release.wait(patience);
        if (timeout) outcome = NotReleased;
        if (!timeout && afterwards) afterwards();
    }
    if (hasTurn) HYSharedSemaphorePost(turn);
    if (semaphore == Destroy) HYSharedSemaphoreDestroy(turn);
    return outcome;
}

} // namespace vela
