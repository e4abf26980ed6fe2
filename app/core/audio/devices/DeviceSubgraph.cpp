#include "app/core/audio/devices/DeviceSubgraph.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"

namespace vela {

DeviceSubgraph::DeviceSubgraph(HYAudioGraph& graph, const Ref<AudioInputDevice>& device, const Capture& capture)
    : HYAudioInputSubgraph(graph),
      device_(device),
      deviceIdentifier_(device->deviceIdentifier()),
      capture_(std::make_unique<Capture>(capture)) {}

void DeviceSubgraph::setup() {
    HYAudioInputSubgraph::setup();
    const auto play = [weak = weakOf(this)](uint32_t& flags, const AudioTimeStamp& time, uint32_t, uint32_t frames,
                                            const AudioBufferList& buffers) -> AudioStatus {
        const auto self = weak.lock();
        return self ? self->render(flags, time, frames, buffers) : AudioNoConnection;
    };
    logAudioError(varispeed().setInputCallback(0, play),
                  "Error occurred connecting an input to its device. Error code: %1");
    if (const auto device = device_.lock()) device->addAudioDelegate(refOf(this));
}

AudioStatus DeviceSubgraph::removeFromMasterGraph() {
    if (const auto device = device_.lock()) device->removeAudioDelegate(this);
    const AudioStatus status = HYAudioInputSubgraph::removeFromMasterGraph();
    capture_.publish(std::make_unique<Capture>());
    return status;
}

AudioStatus DeviceSubgraph::mapChannels(const QList<int>& map) {
    if (map.size() < 2) {
        velaLog(LogAudio, 1, QStringLiteral("ERROR while mapping %1 channels.").arg(map.size()));
        return AudioOk;
    }
    map_.publish(std::make_unique<QList<int>>(map));
    velaLog(LogAudio, 3, QStringLiteral("Mapped %1 input channels.").arg(map.size()));
    return AudioOk;
}

void DeviceSubgraph::providerDidOutputAudioSampleBuffer(HYAudioDataProvider&, const SampleBufferRef& buffer) {
    // A feed may have more channels from one moment to the next. With so many nobody has to begin anew.
    constexpr uint32_t usualChannels = 16;
    const auto engine = output();
    if (!engine || resetRequested() || !buffer || buffer->mediaType() != MediaType::Audio) return;
    const auto& format = buffer->format->audio;
    const AudioDeviceInfo device{.uid = deviceIdentifier_,
                                 .inputChannels = int(std::max(format.channelsPerFrame, usualChannels)),
                                 .sampleRate = format.sampleRate,
                                 .maximumBufferFrames = 2048}; // usually; there is room for 17 such buffers
    Capture capture = *capture_.read();
    if (!capture) {
        capture = DeviceCapture::of(*engine, device);
        capture_.publish(std::make_unique<Capture>(capture));
    } else if (!capture->feeds(*engine, device)) {
        velaLog(LogAudio, 3, QStringLiteral("Restarting %1 because its sample rate changed.").arg(description()));
        requestReset();
        return;
    }
    if (capture) capture->push(buffer);
}

AudioStatus DeviceSubgraph::render(uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                                   const AudioBufferList& buffers) {
    const auto capture = capture_.read();
    if (*capture && (*capture)->hasFailed()) requestReset();
    const bool isThere = *capture && !(*capture)->render(*map_.read(), flags, time, frames, buffers);
    if (!seam_.fill(buffers, isThere ? frames : 0, frames)) flags |= AudioOutputIsSilence;
    return AudioOk;
}

} // namespace vela
