#pragma once

#include "libs/ndi/NDISource.h"
#include "platform/frames/SampleBuffer.h"
#include "platform/object/Property.h"
#include "platform/object/Result.h"

namespace vela {

class NDIReceiveSource;

// The delegates are held weakly, and called on the queues that were given with them.
class NDIReceiveSourceVideoDelegate {
public:
    virtual ~NDIReceiveSourceVideoDelegate() = default;
    virtual void sourceDidOutputVideoSampleBuffer(NDIReceiveSource& source, const SampleBufferRef& buffer) = 0;
};

class NDIReceiveSourceAudioDelegate {
public:
    virtual ~NDIReceiveSourceAudioDelegate() = default;
    virtual void sourceDidOutputAudioSampleBuffer(NDIReceiveSource& source, const SampleBufferRef& buffer) = 0;
    virtual void sourceUpdatedChannelCount(NDIReceiveSource&, unsigned /*channelCount*/) {}
};

class NDIReceiveSourcePTZDelegate {
public:
    virtual ~NDIReceiveSourcePTZDelegate() = default;
    // About once a second while a sender is connected, with NDIReceiveSourcePTZSupported.
    virtual void sourceDidUpdatePTZValues(NDIReceiveSource& source, const QVariantMap& values) = 0;
};

// The receiving end of one source on the network. It is idle until it is started. A delegate that has ten buffers
// waiting loses the next. Safe from any thread; only starting and stopping wait, and never for a delegate.
class NDIReceiveSource : public NDISource {
public:
    explicit NDIReceiveSource(const NDISourceRecord& source);

    const NDISourceRecord& source() const { return source_; }
    const QString& IPAddress() const { return source_.address; } // with the port
    QString description() const override;

    // What the sender has told, only to be read.
    Property<std::optional<NDIMetadata>> senderMetadata{this, "senderMetadata"};
    Property<QUrl> remoteControlURL{this, "remoteControlURL"}; // whatever the sender says
    Property<bool> connected{this, "connected"};               // stays set when the sender is merely gone
    Property<unsigned> channelCount{this, "channelCount", 2u};
    Property<double> frameRate{this, "frameRate"};
    Property<bool> ptzSupported{this, "ptzSupported"};

    void setVideoDelegate(const Weak<NDIReceiveSourceVideoDelegate>& delegate, const Queue& queue);
    void setAudioDelegate(const Weak<NDIReceiveSourceAudioDelegate>& delegate, const Queue& queue);
    void setPTZDelegate(const Weak<NDIReceiveSourcePTZDelegate>& delegate, const Queue& queue);

    // Starts, or starts anew. Frames are fetched at the rate of the very first start.
    Result<void> startReceivingWithFPS(double rate, bool audioOnly = false);
    Result<void> startReceivingAudioOnly() { return startReceivingWithFPS(30, true); }
    // The connection stays.
    void stopReceiving();

    bool lowBandwidth() const { return lowBandwidth_; }
    void setLowBandwidth(bool isLow);

    // The sender hears of each call, but not of a start.
    void setPreviewTally(bool isOn) { setTally(&NDITally::onPreview, isOn); }
    void setProgramTally(bool isOn) { setTally(&NDITally::onProgram, isOn); }

    // Sends the commands that the keys below make up, clipped to their ranges.
    void updatePTZValues(const QVariantMap& values);

protected:
    void setup() override { setMetadata({}); }

private:
    template <typename Delegate> struct Listener {
        Weak<Delegate> delegate;
        Queue queue;
        std::atomic<int> waiting = 0;
    };

    template <typename Delegate> void listen(Listener<Delegate>& listener, const Weak<Delegate>&, const Queue&);
    template <typename Delegate, typename Call> void deliver(Listener<Delegate>& listener, Call call);
    void setTally(bool NDITally::*flag, bool isOn);
    void steer(const NDIPTZCommand& command);
    void metadataWasUpdated() override;

    // On the queue.
    Result<void> connect(NDIBandwidth bandwidth);
    void setConnectionMetadata();
    void pull();
    bool takeWaitingFrames();
    void processNDIVideoFrame(const NDIVideoFrame& frame);
    void processNDIAudioFrame(const NDIAudioFrame& frame);
    void updatePTZSupported();
    void handleIncomingMetadata(const QVariantMap& element) override;

    const NDISourceRecord source_;
    const Queue receiverDestructionQueue_;
    std::atomic<bool> lowBandwidth_ = false;

    // The queue's.
    std::shared_ptr<NDIRuntime::Receiver> receiver_;
    std::vector<std::shared_ptr<NDIRuntime::Receiver>> receiversToDestroy_; // once the next has a connection
    NDIBandwidth bandwidth_ = NDIBandwidth::Lowest;
    std::optional<Timer> pullTimer_; // while it receives
    std::optional<Seconds> pullInterval_;
    std::optional<PixelBufferPool> pixelBufferPool_;
    Listener<NDIReceiveSourceVideoDelegate> video_;
    Listener<NDIReceiveSourceAudioDelegate> audio_;
    Listener<NDIReceiveSourcePTZDelegate> ptz_;
    double lastPTZSupportedUpdate_ = 0;
};

// Pan and tilt count only together; of their speeds a missing one is 0. A recall without a speed has 0.5.
inline const QString NDIReceiveSourcePTZSupported = QStringLiteral("NDIReceiveSourcePTZSupported");
inline const QString NDIReceiveSourcePTZPan = QStringLiteral("NDIReceiveSourcePTZPan");
inline const QString NDIReceiveSourcePTZTilt = QStringLiteral("NDIReceiveSourcePTZTilt");
inline const QString NDIReceiveSourcePTZZoom = QStringLiteral("NDIReceiveSourcePTZZoom");
inline const QString NDIReceiveSourcePTZPanSpeed = QStringLiteral("NDIReceiveSourcePTZPanSpeed");
inline const QString NDIReceiveSourcePTZTiltSpeed = QStringLiteral("NDIReceiveSourcePTZTiltSpeed");
inline const QString NDIReceiveSourcePTZZoomSpeed = QStringLiteral("NDIReceiveSourcePTZZoomSpeed");
inline const QString NDIReceiveSourcePTZStorePreset = QStringLiteral("NDIReceiveSourcePTZStorePreset");
inline const QString NDIReceiveSourcePTZRecallPreset = QStringLiteral("NDIReceiveSourcePTZRecallPreset");
inline const QString NDIReceiveSourcePTZRecallSpeed = QStringLiteral("NDIReceiveSourcePTZRecallSpeed");

} // namespace vela
