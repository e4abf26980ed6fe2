#include "app/core/outputs/HYOutputDestinationAsSource.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/show/Show.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

Ref<HYWriterOutputDestinationSettings> writerSettingsOf(const Ref<HYOutputDestination>& output) {
    return output ? std::dynamic_pointer_cast<HYWriterOutputDestinationSettings>(output->settings()) : nullptr;
}

} // namespace

HYOutputDestinationAsSource::HYOutputDestinationAsSource(const Ref<HYOutputDestination>& output)
    : output_(output), identifier_(output->uuid()) {}

// The lists of delegates hold it weakly.
HYOutputDestinationAsSource::~HYOutputDestinationAsSource() {
    if (const auto source = videoSource()) source->deactivateForRenderingTarget(HYRenderingTargetPreview);
}

void HYOutputDestinationAsSource::setup() {
    stateToken_ = outputDestination()->liveState.observe(
        this, [this](HYLiveState state) { tallyState = isOnAir(state) ? HYTallyStateProgram : HYTallyStateOff; },
        New | Initial);
    if (const auto provider = videoProvider())
        choiceToken_ = NotificationCenter::shared().observe(this, HYVideoProviderSettingsChangedNotification,
                                                            provider.get(), [this](Notification&) {
                                                                disconnect();
                                                                if (activations_ > 0) connect();
                                                            });
}

Ref<HYVideoProvider> HYOutputDestinationAsSource::videoProvider() const {
    const auto settings = writerSettingsOf(outputDestination());
    return settings ? settings->videoProvider() : nullptr;
}

Ref<HYAudioProvider> HYOutputDestinationAsSource::audioProvider() const {
    const auto settings = writerSettingsOf(outputDestination());
    return settings ? settings->audioProvider() : nullptr;
}

QString HYOutputDestinationAsSource::name() const {
    const auto output = outputDestination();
    return output ? output->title() : QString();
}

bool HYOutputDestinationAsSource::hasVideo() const {
    const auto provider = videoProvider();
    return !provider || provider->hasVideo();
}

bool HYOutputDestinationAsSource::hasAudio() const {
    const auto provider = audioProvider();
    return provider && provider->hasAudio();
}

std::optional<HYAudioMeterValues> HYOutputDestinationAsSource::levelMeterAverage() const {
    const auto provider = audioProvider();
    const auto engine = provider ? provider->audioEngine() : nullptr;
    if (!engine || provider->playedMix() == HYAudioNoMix) return std::nullopt;
    return engine->outputLevelsAverageForMix(provider->playedMix());
}

void HYOutputDestinationAsSource::activate() {
    if (activations_++ == 0) connect();
}

void HYOutputDestinationAsSource::deactivate() {
    if (activations_ > 0 && --activations_ == 0) disconnect();
}

void HYOutputDestinationAsSource::connect() {
    const auto output = outputDestination();
    const auto show = output ? output->context()->document() : nullptr;
    const auto provider = videoProvider();
    if (const auto source = provider ? provider->videoSource() : nullptr) {
        videoSource_ = source;
        videoFrame = source->unfilteredVideoFrame();
        source->addDelegate(refOf(this));
        source->activateForRenderingTarget(HYRenderingTargetPreview);
        return;
    }
    videoFrame = VideoFrameRef();
    const auto engine = show ? show->programRenderingEngine : nullptr;
    if (!engine || (provider && provider->providerType() != HYVideoProviderKind::ProgramOut)) return;
    engine_ = engine;
    didRenderFrame(*engine, engine->lastRenderedVideoFrame());
    engine->addProgramRenderingDelegate(refOf(this));
}

void HYOutputDestinationAsSource::disconnect() {
    if (const auto engine = std::exchange(engine_, {}).lock()) engine->removeProgramRenderingDelegate(this);
    if (const auto source = videoSource()) {
        source->removeDelegate(this);
        source->deactivateForRenderingTarget(HYRenderingTargetPreview);
    }
    videoSource_ = Weak<HYSource>();
}

void HYOutputDestinationAsSource::didRenderFrame(HYProgramRenderingEngine&, const RenderedFrameRef& frame) {
    if (frame) videoFrame = std::make_shared<NMCoreVideoFrame>(frame->pixelBuffer);
}

void HYOutputDestinationAsSource::videoSourceDidReceiveFrame(HYSource&, const VideoFrameRef& frame) {
    videoFrame = frame;
}

} // namespace vela
