#include "app/core/engines/ShowEngine.h"

#include "platform/threads/Guard.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/RunLoopThread.h"
#include "platform/threads/Waits.h"

namespace vela {

ShowEngine::ShowEngine(const Ref<Show>& document, QString threadName, bool globalSurface)
    : document_(document), threadName_(std::move(threadName)), globalSurface_(globalSurface) {}

ShowEngine::~ShowEngine() = default;

void ShowEngine::startRendering() {
    if (isCleanedUp_) return;
    if (!thread_)
        thread_ =
            std::make_unique<RunLoopThread>(QString::asprintf("velaCast:%p:", static_cast<void*>(this)) + threadName_);
    std::lock_guard lock(stateMutex_);
    renderingShouldStop_ = false; // a loop that has not yet seen its stop just goes on
    if (renderingIsRunning_) return;
    renderingIsRunning_ = thread_->post([self = refOf(this)] { self->run(); });
}

void ShowEngine::run() {
    std::unique_lock lock(stateMutex_, std::defer_lock);
    for (bool isOver = false; !isOver;) {
        runGuarded([this] { renderingLoop(); }, threadName_);
        lock.lock();
        isOver = renderingShouldStop_ || document_.expired();
        renderingIsRunning_ = !isOver;
        lock.unlock();
    }
    stateChanged_.notify_all();
}

void ShowEngine::stopRendering() {
    std::lock_guard lock(stateMutex_);
    renderingShouldStop_ = true;
    stateChanged_.notify_all();
}

bool ShowEngine::renderingIsRunning() const {
    std::lock_guard lock(stateMutex_);
    return renderingIsRunning_;
}

bool ShowEngine::waitUntilStopped(double timeout) {
    mayWait(Seconds(timeout));
    std::unique_lock lock(stateMutex_);
    return stateChanged_.wait_for(lock, clockSpan(Seconds(timeout)), [this] { return !renderingIsRunning_; });
}

void ShowEngine::cleanup() {
    constexpr double longestFrame = 1;
    isCleanedUp_ = true;
    stopRendering();
    if (thread_ && !thread_->isCurrent() && waitUntilStopped(longestFrame)) thread_.reset();
}

Canvas& ShowEngine::beginPicture(QSize size) {
    if (size != textureHelper_.currentSize()) textureHelper_.setup(size, globalSurface_);
    return textureHelper_.beginPicture();
}

} // namespace vela
