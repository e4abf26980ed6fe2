#pragma once

#include "libs/cardencoder/CardMessages.h"
#include "platform/media/Libav.h"

struct AVBufferRef;

namespace vela {

// One graphics card's H.264 encoder. Each picture comes out before the next goes in.
class CardCoder {
public:
    struct Way {
        QByteArray codec, device; // as the library names them
    };
    explicit CardCoder(const Way& way) : way_(way) {}
    ~CardCoder();

    // The card with its driver and version. Opens the device; to be called first.
    Result<QByteArray> name();
    Result<void> open(const CardRequest& stream);

    struct Coded {
        bool isKeyFrame = false;
        QByteArray stream;                // as it came, parted by start codes
        QByteArray configuration, sample; // for containers; the former when it is a new one
        qsizetype pictureSize = 0;        // without what stands before it, and what only fills the line
    };
    // `picture` is NV12 of the stream's size. The card has a fixed data rate and begins anew for another one: with the
    // next key frame, or at once when much less is wanted.
    Result<Coded> encode(const AVFrame& picture, bool isKeyFrame, int64_t bitRate);

private:
    Result<void> begin(int64_t bitRate);
    Result<LibavPtr<AVFrame>> onCard(const AVFrame& picture) const;
    Coded codedFrom(const AVPacket& packet);

    const Way way_;
    CardRequest stream_;
    AVBufferRef *device_ = nullptr, *surfaces_ = nullptr; // null for a codec that has its own
    LibavPtr<AVCodecContext> context_;
    int64_t count_ = 0;
    QByteArray parameterSets_; // the latest, parted by start codes
};

} // namespace vela
