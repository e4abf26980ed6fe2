#include "app/core/engines/HYFilterRenderingEngine.h"

#include "app/core/engines/FrameInputs.h"
#include "app/core/rendering/HYSharedTextureHelper.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "platform/threads/Guard.h"
#include "platform/threads/Log.h"
#include "platform/threads/RunLoopThread.h"

namespace vela {

HYFilterRenderingEngine::HYFilterRenderingEngine(QSize videoSize, MediaTime frameRate) {
    updateVideoSize(videoSize);
    updateFrameRate(frameRate);
}

HYFilterRenderingEngine::~HYFilterRenderingEngine() {
    stopRendering();
}

void HYFilterRenderingEngine::updateVideoSize(QSize size) {
    std::lock_guard lock(mutex_);
    videoSize_ = size.expandedTo({1, 1});
}

void HYFilterRenderingEngine::updateFrameRate(MediaTime frameRate) {
    std::lock_guard lock(mutex_);
    if (frameRate.seconds() > 0) frameDuration_ = frameRate.seconds();
}

void HYFilterRenderingEngine::startRenderingWithRenderer(const Ref<HYProtocolRenderer>& renderer) {
    stopRendering();
    renderer_ = renderer;
    renderer->renderUnfilteredVideo = true; // else a filter would be seen twice
    renderer->activateSourcesForRenderingTarget(HYRenderingTargetPreview);
    shouldTriggerResetInput_ = true;
    {
        std::lock_guard lock(mutex_);
        isRendering_ = true;
    }
    thread_ = std::make_unique<RunLoopThread>(instanceName(QStringLiteral("FilterRenderingEngineThread")));
    thread_->post([this] { renderingLoop(*renderer_); });
}

void HYFilterRenderingEngine::stopRendering() {
    if (!thread_) return;
    {
        std::lock_guard lock(mutex_);
        isRendering_ = false;
    }
    changed_.notify_all();
    thread_.reset();
    std::exchange(renderer_, nullptr)->deactivateSources();
}

void HYFilterRenderingEngine::pauseRenderingWaitUntilPaused(bool wait, double timeout) {
    std::unique_lock lock(mutex_);
    isPaused_ = true;
    if (wait) changed_.wait_for(lock, Seconds(timeout), [this] { return !isDrawing_; });
}

void HYFilterRenderingEngine::unpauseRendering() {
    std::lock_guard lock(mutex_);
    isPaused_ = false;
}

void HYFilterRenderingEngine::renderingLoop(HYProtocolRenderer& renderer) {
    using Clock = std::chrono::steady_clock;
    HYSharedTextureHelper target;
    const auto first = Clock::now();
    for (std::unique_lock lock(mutex_); isRendering_;) {
        const auto start = Clock::now();
        const Seconds period(frameDuration_);
        if (!isPaused_) {
            target.setup(videoSize_);
            isDrawing_ = true;
            lock.unlock();
            runGuarded([&] { renderAtTime(renderer, target, Seconds(start - first).count(), period.count()); },
                       className());
            lock.lock();
            isDrawing_ = false;
            changed_.notify_all();
        }
        const double periods = std::floor((Clock::now() - start) / period) + 1;
        changed_.wait_until(lock, start + period * periods, [this] { return !isRendering_; });
    }
    renderer.disposeRenderer();
    velaLog(LogRendering, 3, QStringLiteral("Exiting preview thread"));
}

// As large as the filter asks for, else as what it is given.
static std::optional<QSize> sizeWantedBy(const HYFilter& filter) {
    if (const auto requested = filter.requestedSize()) return requested;
    const auto given = filter.sourceForInputKey(CompositionInputImageKey);
    const auto frame = given ? given->unfilteredVideoFrame() : nullptr;
    return frame && !frame->videoSize().isEmpty() ? std::optional(frame->videoSize()) : std::nullopt;
}

void HYFilterRenderingEngine::renderAtTime(HYProtocolRenderer& renderer, HYSharedTextureHelper& target, double time,
                                           double duration) {
    const RenderArguments arguments = popEvent();
    feedInput(renderer, HYProtocolInputPreviewMode, true);
    feedModifierKeys(renderer, arguments);
    feedInput(renderer, HYProtocolInputReset, std::exchange(shouldTriggerResetInput_, false));
    renderer.setValueForSignalInputKeysForType(true, renderer);
    renderer.renderAtTime(target.beginPicture(), time, duration, arguments);

    const auto* filter = dynamic_cast<const HYFilter*>(&renderer);
    if (const auto wanted = filter ? sizeWantedBy(*filter) : std::nullopt; wanted && *wanted != target.currentSize())
        if (const auto listener = delegate.lock()) listener->renderingEngineAsksForResizing(*this, *wanted);
    if (const PixelBufferRef picture = target.finishPicture()) notifyDelegatesWithFrame(picture, renderer.cursorName());
}

} // namespace vela
