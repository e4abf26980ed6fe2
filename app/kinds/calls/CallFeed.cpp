#include "app/kinds/calls/CallFeed.h"

#include "app/core/outputs/dispatch/MixReader.h"
#include "app/core/outputs/providers/HYAudioProvider.h"
#include "app/core/rendering/HYRenderedVideoFrame.h"
#include "libs/callroom/RTSRemoteCommunicator.h"
#include "platform/threads/HostClock.h"

namespace vela {

CallFeed::CallFeed(std::shared_ptr<RTSRemoteCommunicator> room, const Ref<HYAudioProvider>& audioProvider)
    : room_(std::move(room)), audioProvider_(audioProvider) {}

CallFeed::~CallFeed() = default;

void CallFeed::setup() {
    timer_ = Timer(soundQueue_, Seconds(0.01), [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->sendSound();
    });
}

void CallFeed::addFrame(const FrameSupplier& supplier) {
    if (framesInFlight_ >= 2) return;
    ++framesInFlight_;
    pictureQueue_.async([self = refOf(this), supplier, arrival = hostTime()] {
        const RenderedFrameRef frame = supplier();
        if (const auto picture = frame && frame->pixelBuffer ? PixelBuffer::bgra(frame->pixelBuffer) : nullptr)
            self->room_->pushVideoFrame(picture, arrival);
        --self->framesInFlight_;
    });
}

void CallFeed::sendSound() {
    const auto engine = audioProvider_->audioEngine();
    if (!engine) return;
    if (const auto mix = audioProvider_->mixConfiguration(); !reader_ || mix != mix_) {
        mix_ = mix;
        reader_ = std::make_unique<MixReader>(engine, mix, AudioStreamDescription::interleaved(48000, 2, 32, true));
        reader_->beginAt(begin_ = hostTime());
    }
    while (const auto piece = reader_->read())
        room_->pushAudio(piece, begin_ + uint64_t(piece->presentationTime().seconds() * 1e9));
}

} // namespace vela
