#pragma once

#include "libs/mediawriters/EncodingWriter.h"
#include "libs/mediawriters/rtmp/Interleaver.h"
#include "platform/object/Granted.h"

namespace vela {

class RtmpRateControl;
class RtmpStream;
struct RtmpAddress;

// Publishes pictures (H.264) and sound (AAC) to an RTMP or RTMPS server. When the network carries less than was asked
// for, the pictures get fewer bits, and then some are left out; sound always goes through. Neither errors nor logs tell
// the stream key or the password.
class NMMORTMPWriter : public EncodingWriter {
public:
    // rtmp[s]://user:password@host:port/application/key?query
    static Result<Ref<NMMORTMPWriter>> create(const Granted<QUrl>& url);
    explicit NMMORTMPWriter(const RtmpAddress& address); // for `make`
    ~NMMORTMPWriter() override;

    // How long the server may take to answer, and later to take more; 15 s at first.
    void setPatience(Seconds patience);
    // Whether a graphics card may encode, if one can; true at first. To be set before the start.
    void setEnableHardwareEncoder(bool isEnabled) { enablesHardwareEncoder_ = isEnabled; }
    // Looks at what the graphics cards make of such a stream, unless that is known: only then may they encode one.
    // Waits for their drivers; not to be called on air.
    void checkHardwareEncoder() const;
    // Sets the running encoder to that rate in bit/s; false when it can't.
    bool updateAvarageBitRate(quint64 bitsPerSecond);
    // Ends the stream as if the server had gone.
    void debugSimulateDisconnectFromRemotePeer();
    // What has been measured of the sending.
    const std::shared_ptr<RtmpStream>& writer() const { return stream_; }

private:
    bool wantsLowDelay() const override { return true; }
    Result<std::unique_ptr<VideoEncoder>> makeVideoEncoder(const FormatDescription& format,
                                                           const VideoEncoderSettings& settings) const override;
    void openOutput(CompletionHandler opened) override;
    void write(const SampleBufferRef& coded) override;
    void closeOutput(CompletionHandler closed) override;

    void sendHeaders();
    void send(const SampleBufferRef& coded);
    void sendVideo(const SampleBufferRef& coded);
    void followPace(const MediaTime& time);
    uint32_t timeOf(const MediaTime& time) const; // ms
    void adjust(int64_t sentBytes);

    const std::shared_ptr<RtmpStream> stream_;
    bool enablesHardwareEncoder_ = true;
    Interleaver interleaver_;
    QByteArray configuration_; // of the pictures, as the server was told last
    std::mutex controlMutex_;  // guards the next
    std::unique_ptr<RtmpRateControl> control_;
    MediaTime lead_ = MediaTime::zero(); // by which all comes later, as sound begins before 0
    quint64 droppedBefore_ = 0;          // frames before the encoder, at the last adjustment

    // How many pictures come for each that the settings let expect, and what the encoder knows of that.
    std::atomic<double> pace_{1}, toldPace_{1};
    MediaTime countedFrom_ = MediaTime::zero();
    int picturesSince_ = 0;
};

} // namespace vela
