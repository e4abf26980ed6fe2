#include "app/core/engines/HYProgramRenderingEngine.h"

#include "app/core/engines/HYPreviewRenderingEngine.h"
#include "app/core/engines/ProgramClock.h"
#include "app/core/engines/ProgramComposer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/Show.h"
#include "platform/graphics/TextLayout.h"
#include "platform/threads/Guard.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThisThread.h"

namespace vela {

HYProgramRenderingEngine::HYProgramRenderingEngine(const Ref<Show>& document)
    : ShowEngine(document, QStringLiteral("ProgramRenderingThread"), true),
      clock_(std::make_unique<ProgramClock>()),
      composer_(std::make_unique<ProgramComposer>(*this)) {
    recalibrateWithSize(document->videoSize());
    adjustFrameRate(document->frameRate());
}

HYProgramRenderingEngine::~HYProgramRenderingEngine() = default;

void HYProgramRenderingEngine::adjustFrameRate(const MediaTime& frameDuration) {
    if (!frameDuration.isNumeric() || frameDuration.value <= 0) return;
    std::lock_guard lock(stateMutex_);
    frameRate_ = frameDuration;
}

MediaTime HYProgramRenderingEngine::frameRate() const {
    std::lock_guard lock(stateMutex_);
    return frameRate_;
}

void HYProgramRenderingEngine::pauseRenderingWaitUntilPaused(bool wait, double timeout) {
    std::unique_lock lock(stateMutex_);
    if (pause_ == Pause::None) pause_ = Pause::Requested;
    if (wait)
        stateChanged_.wait_for(lock, clockSpan(Seconds(timeout)),
                               [this] { return !renderingIsRunning_ || pause_ != Pause::Requested; });
}

void HYProgramRenderingEngine::unpauseRendering() {
    std::lock_guard lock(stateMutex_);
    pause_ = Pause::None;
    stateChanged_.notify_all();
}

// ---- The clock

void HYProgramRenderingEngine::renderingLoop() {
    prepareThreadForText(); // before the clock runs
    makeThreadRealtime(RealtimeWork::Drawing);
    clock_->start(hostTime(), frameRate());
    drift.restart();
    MediaTime timeStamp = MediaTime::zero();
    bool skipsPreview = false; // every second pass, while there is no time to sleep
    for (bool shouldStop = false; !shouldStop;) {
        Ref<Show> show = document();
        if (!show) break;
        clock_->setFrameDuration(frameRate());
        runGuarded([&] { show->masterRenderTime = clock_->masterTime(); }, QStringLiteral("the master time"));
        renderSlot(timeStamp);
        if (!skipsPreview && show->previewRenderingEngine) show->previewRenderingEngine->performRenderTasks();
        show.reset();

        const Clock::time_point wake{std::chrono::nanoseconds(clock_->wakeTime())};
        skipsPreview = Clock::now() >= wake && !skipsPreview;
        std::unique_lock lock(stateMutex_);
        shouldStop = stateChanged_.wait_until(lock, wake, [this] { return renderingShouldStop_; });
    }
    velaLog(LogRendering, 3, QStringLiteral("Exiting output thread"));
}

void HYProgramRenderingEngine::renderSlot(MediaTime& timeStamp) {
    if (std::lock_guard lock(stateMutex_); pause_ == Pause::Paused) return clock_->advance();

    const uint64_t begin = hostTime();
    PixelBufferRef picture;
    runGuarded([&] { picture = renderOutputAtTime(clock_->masterTime()); }, QStringLiteral("the program's frame"));
    const uint64_t end = hostTime();
    reportWorkLoad(begin, end);
    if (picture)
        deliver(picture, clock_->slotsCovered(end), timeStamp);
    else
        clock_->advance();

    std::lock_guard lock(stateMutex_);
    if (pause_ != Pause::Requested) return;
    pause_ = Pause::Paused;
    stateChanged_.notify_all();
}

void HYProgramRenderingEngine::reportWorkLoad(uint64_t begin, uint64_t end) {
    constexpr uint64_t interval = 500'000'000;
    renderDuration_ = double(end - begin) / 1e9;
    if (end - lastRenderDurationUpdateCPUTime_ <= interval) return;
    lastRenderDurationUpdateCPUTime_ = end;
    Queue::main().async([weak = weakOf(this), load = renderDuration_ / clock_->frameDuration().seconds()] {
        if (const auto self = weak.lock()) self->workLoad = load;
    });
}

// By two looks in a row: a single frame takes longer whenever a layer comes on air, and a program that nearly fills its
// time all evening still loses nothing.
void HYProgramRenderingEngine::workLoadDidChange() {
    const double load = workLoad, before = std::exchange(workLoadBefore_, load);
    const Ref<Show> show = document();
    if (!show || !show->showController) return;
    const auto troubles = show->showController->troubles();
    if (std::min(load, before) > 1)
        troubles->tell("load", {.text = "The computer is too slow for this program",
                                .weight = Trouble::Weight::Error,
                                .advice = "Take layers off air, or make the show's pictures smaller."});
    else if (std::max(load, before) < 0.95) // so that it does not come and go
        troubles->withdraw("load");
}

PixelBufferRef HYProgramRenderingEngine::renderOutputAtTime(double time) {
    const Ref<Show> show = document();
    return show ? composer_->renderLayers(*show, time) : nullptr;
}

// ---- Frames going out

void HYProgramRenderingEngine::deliver(const PixelBufferRef& picture, int64_t copies, MediaTime& timeStamp) {
    for (int64_t copy = 0; copy < copies; ++copy) {
        const auto frame = std::make_shared<const HYRenderedVideoFrame>(picture, clock_->nextSlot(), clock_->lastSlot(),
                                                                        timeStamp, clock_->frameDuration());
        if (copy == 0) {
            RenderedFrameRef before = frame; // freed outside the lock
            std::lock_guard lock(stateMutex_);
            lastRenderedVideoFrame_.swap(before);
        }
        std::unique_lock delivery(deliveryMutex_);
        const auto delegates = renderedFrameDelegates_.all();
        for (const auto& delegate : delegates)
            runGuarded([&] { delegate->didRenderFrame(*this, frame); }, QStringLiteral("an output of the program"));
        delivery.unlock(); // before a delegate that only we still hold is freed

        clock_->advance();
        ++totalFrameCount_;
        timeStamp = timeStamp + clock_->frameDuration();
        drift.measure(timeStamp.seconds(), hostTime());
    }
}

void HYProgramRenderingEngine::addProgramRenderingDelegate(const Ref<HYProgramRenderingEngineDelegate>& delegate) {
    renderedFrameDelegates_.add(delegate);
}

void HYProgramRenderingEngine::removeProgramRenderingDelegate(const HYProgramRenderingEngineDelegate* delegate) {
    std::lock_guard delivery(deliveryMutex_);
    renderedFrameDelegates_.remove(delegate);
}

RenderedFrameRef HYProgramRenderingEngine::lastRenderedVideoFrame() const {
    std::lock_guard lock(stateMutex_);
    return lastRenderedVideoFrame_;
}

// ---- Events

void HYProgramRenderingEngine::storeEvent(const QString& type, const QVariantMap& data) {
    if (type.isEmpty()) return;
    QVariantMap event{{HYProtocolEventID, type}};
    event.insert(data);
    std::lock_guard lock(stateMutex_);
    collectedEvents_.append(event);
}

QVariantList HYProgramRenderingEngine::takeEvents() {
    constexpr qsizetype most = 64; // a chat that brings thousands at once must not delay the frame
    std::lock_guard lock(stateMutex_);
    const QVariantList taken = collectedEvents_.first(std::min(most, collectedEvents_.size()));
    collectedEvents_.remove(0, taken.size());
    return taken;
}

} // namespace vela
