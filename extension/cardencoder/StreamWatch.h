#pragma once

#include "extension/cardencoder/CardCoder.h"
#include "extension/cardencoder/PictureLook.h"

#include <deque>

namespace vela {

// Sees to it that a card's stream shows what it was made from. Decoding all of it would cost a good part of what the
// card saves, so only the first pictures from each key frame on are decoded, and the others are judged by their size:
// those of a card that has gone blind are all but empty, although something moves.
class StreamWatch {
public:
    explicit StreamWatch(int decoded); // pictures from each key frame on

    // Whether that picture had better be a key frame, to settle a doubt. A low data rate raises it as well, so there is
    // at most one such between two others.
    bool wantsKeyFrame(const DistantView& original);
    // False when a key frame is wrong, or several pictures in a row: one may be coarse after a cut.
    bool isRight(const CardCoder::Coded& coded, const DistantView& original);

private:
    const int decoded_;
    LibavPtr<AVCodecContext> decoder_;
    LibavPtr<AVPacket> packet_;
    LibavPtr<AVFrame> picture_;
    std::deque<DistantView> inside_; // originals of the pictures in the decoder
    int toDecode_ = decoded_, wrongInRow_ = 0;

    DistantView lastChange_{}; // the original of the last picture that was not empty
    int emptyInRow_ = 0, keyFramesToWait_ = 0;
};

} // namespace vela
