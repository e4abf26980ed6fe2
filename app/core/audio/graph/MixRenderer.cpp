#include "app/core/audio/graph/MixRenderer.h"

#include "platform/threads/EngineDrift.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Realtime.h"

#include <thread>

namespace vela {

namespace {

constexpr double TickRate = 48000; // frames a second, whatever the show's rate: the frame debt makes up for it
constexpr double ComplaintInterval = 0.5;
constexpr uint32_t Mixes = 128;

} // namespace

void MixUsers::setTimer(HYPreciseTimer* timer) {
    std::lock_guard lock(mutex_);
    timer_ = timer;
    if (timer_ && !areThere()) timer_->setResting(true);
}

// The timer is told of the first and the last one only: its thread never meets a lock while somebody listens.
void MixUsers::change(int by) {
    std::lock_guard lock(mutex_);
    const bool were = areThere();
    count_ += by;
    if (timer_ && were != areThere()) timer_->setResting(were);
}

MixRenderer::Mix::Mix(uint32_t id, AudioGraph::Node node, Ring ring, double sampleRate, uint32_t bufferFrames,
                      bool isMuted)
    : id(id),
      node(node),
      ring(std::move(ring)),
      muteRequested(isMuted),
      isMuted(isMuted),
      meter(sampleRate, bufferFrames) {}

MixRenderer::MixRenderer(const Ref<HYAudioErrorReporter>& reporter, const Queue& queue,
                         std::function<void(double, double)> fellBehind)
    : reporter_(reporter),
      writer_(reporter->registerWriterWithDescription(QStringLiteral("PullGenericOutput"))),
      levels_(Mixes),
      fellBehind_(queue, [this, fellBehind = std::move(fellBehind)] { fellBehind(heldUpFor_, allowed_); }) {}

MixRenderer::~MixRenderer() {
    stop();
}

void MixRenderer::start(const Settings& settings) {
    stop();
    settings_ = settings;
    buffers_ = makeAudioBufferList(2, settings.bufferFrames);
    time_ = {};
    time_.flags = AudioTimeStamp::SampleTimeValid | AudioTimeStamp::HostTimeValid;
    startedAt_ = hostTime();
    lastTick_ = double(startedAt_) / 1e9;
    nextComplaint_ = lastTick_ + ComplaintInterval;
    untoldFor_ = 0;
    const double period = settings.bufferFrames / TickRate;
    allowed_ = 4 * period;
    clock_->bufferFrameSize = settings.bufferFrames;
    if (settings.drift) settings.drift->restart();
    timer_ = std::make_unique<HYPreciseTimer>(
        period, [this](uint64_t due) { tick(due); }, HYPreciseTimer::Tick(),
        QStringLiteral("velaCast:AudioGraphRealtimeThread"));
    timer_->startTimer();
    users_->setTimer(timer_.get());
}

void MixRenderer::stop() {
    if (!timer_) return;
    users_->setTimer(nullptr);
    timer_->stopTimerSync();
    timer_ = nullptr;
    clock_->firstHostTime = 0;
}

void MixRenderer::setMixes(std::vector<std::shared_ptr<Mix>> mixes) {
    std::lock_guard lock(workMutex_);
    work_.mixes = std::move(mixes);
    publish();
}

void MixRenderer::setOutputs(std::vector<std::shared_ptr<RealtimeMixOutput>> outputs) {
    if (!outputs.empty()) users_->add();
    {
        std::lock_guard lock(workMutex_);
        work_.outputs.swap(outputs);
        publish();
    }
    if (!outputs.empty()) users_->remove();
}

void MixRenderer::publish() {
    published_.publish(std::make_unique<Work>(work_));
}

void MixRenderer::waitForRender() const {
    // The one in progress may have begun before the volumes changed.
    const uint64_t wanted = renderCount_ + 2;
    const uint64_t patience = hostTime() + 200'000'000;
    while (timer_ && renderCount_ < wanted && hostTime() < patience)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

std::optional<HYAudioLevels> MixRenderer::levels(uint32_t mix) const {
    std::lock_guard lock(levelsMutex_);
    return levels_.audioLevelsWithIndex(mix);
}

// The real-time thread

void MixRenderer::tick(uint64_t due) {
    const RealtimeScope scope;
    const double now = double(due) / 1e9, elapsed = now - lastTick_;
    if (elapsed > allowed_ && users_->areThere()) untoldFor_ = std::max(untoldFor_, elapsed);
    lastTick_ = now;
    // A buffer is due at the tick nearest to its beginning. Usually both are one, and no hair decides what comes first.
    const double end = double(due - startedAt_) / 1e9 * settings_.sampleRate + settings_.bufferFrames / 2.0;
    for (; time_.sampleTime < end; time_.sampleTime += settings_.bufferFrames) {
        time_.hostTime = startedAt_ + uint64_t(time_.sampleTime / settings_.sampleRate * 1e9);
        renderBuffer();
    }
    if (untoldFor_ > 0 && now > nextComplaint_) {
        nextComplaint_ = now + ComplaintInterval;
        heldUpFor_ = std::exchange(untoldFor_, 0);
        fellBehind_.send();
    }
}

void MixRenderer::renderBuffer() {
    const auto work = published_.read();
    const auto levels = levels_.acquireWriteLevels();
    for (const auto& mix : work->mixes) renderMix(*mix, *work, levels);
    levels_.releaseWriteLevels();

    clock_->sampleTime = int64_t(time_.sampleTime);
    if (!clock_->firstHostTime) clock_->firstHostTime = startedAt_; // however late the first tick came
    if (settings_.drift) settings_.drift->measure(time_.sampleTime / settings_.sampleRate, hostTime());
    ++renderCount_;
}

void MixRenderer::renderMix(Mix& mix, const Work& work, std::span<HYAudioLevels> levels) {
    const uint32_t frames = settings_.bufferFrames;
    uint32_t flags = 0;
    if (const AudioStatus status = settings_.graph->render(mix.node, flags, time_, 0, frames, *buffers_)) {
        AudioBufferListMakeBuffersSilent(*buffers_);
        reporter_->report(writer_, AudioOperation::Render, status, mix.id);
    }
    if (mix.id < levels.size()) {
        const AudioStatus status = mix.meter.measure(*buffers_, frames, time_.hostTime, levels[mix.id]);
        if (status) reporter_->report(writer_, AudioOperation::CalculateLevels, status);
    }
    mute(mix);
    if (const auto status = HYAudioRingBufferStore(mix.ring.get(), buffers_.get(), frames, int64_t(time_.sampleTime)))
        reporter_->report(writer_, AudioOperation::StoreFrames, status, frames);
    for (const auto& output : work.outputs)
        if (output->wantedMix() == mix.id)
            if (const AudioStatus status = output->take(*buffers_, frames))
                reporter_->report(writer_, AudioOperation::StoreFrames, status, frames);
}

void MixRenderer::mute(Mix& mix) {
    const bool wanted = mix.muteRequested;
    if (wanted != mix.isMuted)
        HYAudioDSP_Fade(*buffers_, *buffers_, settings_.bufferFrames, !wanted);
    else if (wanted)
        AudioBufferListMakeBuffersSilent(*buffers_);
    mix.isMuted = wanted;
}

} // namespace vela
