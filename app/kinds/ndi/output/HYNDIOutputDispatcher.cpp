#include "app/kinds/ndi/output/HYNDIOutputDispatcher.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/outputs/HYOutputDestinationContext.h"
#include "app/core/outputs/providers/HYVideoProvider.h"
#include "app/kinds/ndi/NMMMetadataListener.h"
#include "libs/mediawriters/ndi/NMMONDIWriter.h"

#include <cmath>

namespace vela {

HYNDIOutputDispatcher::HYNDIOutputDispatcher(const Ref<HYOutputDestinationContext>& context,
                                             const Ref<HYVideoProvider>& videoProvider,
                                             const Ref<NMMONDIWriter>& writer, uint32_t audioMix,
                                             unsigned frameRateOption)
    : HYOutputDispatcher(context, videoProvider, writer, audioMix),
      context_(context),
      videoProvider_(videoProvider),
      frameRateOption_(frameRateOption) {
    setFrameRateOption(frameRateOption);
    if (writer->videoFormatDescription()) setVideoScalingMode(AspectFit);
}

void HYNDIOutputDispatcher::startWithCompletionHandler(Completion handler) {
    auto metadata = NMMMetadataConverter::updateNDIMetadata({}, NMMMetadataListener::sharedListener().metadata());
    const auto engine = context_->audioEngine();
    const auto sound = engine ? engine->streamBasicDescription() : AudioStreamDescription();
    metadata.sampleRate = sound.sampleRate;
    metadata.channels = sound.channelsPerFrame;

    if (const auto provider = videoProvider_.lock()) {
        const MediaTime duration = frameDurationFor(frameRateOption_, *context_, provider);
        const auto& format = writer()->videoFormatDescription();
        const QSize size = format ? format->dimensions : provider->videoSize();
        metadata.sessionName = provider->sourceName();
        metadata.webControlUrl = QUrl(provider->remoteControlURL());
        metadata.frameRate = std::ceil(double(duration.timescale) / double(duration.value));
        metadata.width = size.width();
        metadata.height = size.height();
    }
    static_cast<NMMONDIWriter&>(*writer()).setConnectionMetadata(metadata);
    HYOutputDispatcher::startWithCompletionHandler(std::move(handler));
}

} // namespace vela
