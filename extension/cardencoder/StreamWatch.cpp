#include "extension/cardencoder/StreamWatch.h"

#include <climits>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace vela {

namespace {

constexpr int mostWrong = 3, mostEmpty = 3, mostInside = 3; // in a row

} // namespace

StreamWatch::StreamWatch(int decoded) : decoded_(decoded), packet_(av_packet_alloc()), picture_(av_frame_alloc()) {
    const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_H264);
    decoder_.reset(avcodec_alloc_context3(codec));
    decoder_->thread_count = 1;
    decoder_->flags |= AV_CODEC_FLAG_LOW_DELAY;
    avcodec_open2(decoder_.get(), codec, nullptr);
}

bool StreamWatch::wantsKeyFrame(const DistantView& original) {
    if (keyFramesToWait_ > 0 || emptyInRow_ < mostEmpty || areAlike(original, lastChange_, 2, 0)) return false;
    keyFramesToWait_ = 2; // this one and the next
    return true;
}

bool StreamWatch::isRight(const CardCoder::Coded& coded, const DistantView& original) {
    const int macroblocks = decoder_->width * decoder_->height / 256;
    const bool isEmpty = !coded.isKeyFrame && coded.pictureSize * 16 < macroblocks;
    emptyInRow_ = isEmpty ? emptyInRow_ + 1 : 0;
    if (!isEmpty) lastChange_ = original;
    if (coded.isKeyFrame) {
        emptyInRow_ = INT_MIN; // right after it there may be no data left for others
        keyFramesToWait_ = std::max(0, keyFramesToWait_ - 1);
        avcodec_flush_buffers(decoder_.get());
        inside_.clear();
        wrongInRow_ = 0;
        toDecode_ = decoded_;
    }
    if (toDecode_ == 0) return true;
    --toDecode_;

    inside_.push_back(original);
    if (av_new_packet(packet_.get(), int(coded.stream.size())) < 0) return false;
    std::copy(coded.stream.begin(), coded.stream.end(), packet_->data);
    avcodec_send_packet(decoder_.get(), packet_.get());
    av_packet_unref(packet_.get());
    while (!inside_.empty() && avcodec_receive_frame(decoder_.get(), picture_.get()) >= 0) {
        const bool isAlike = areAlike(distantView(*picture_), inside_.front(), 24, 8);
        wrongInRow_ = isAlike ? 0 : wrongInRow_ + 1;
        inside_.pop_front();
    }
    return wrongInRow_ < (coded.isKeyFrame ? 1 : mostWrong) && int(inside_.size()) <= mostInside;
}

} // namespace vela
