#pragma once

#include "libs/ndi/NDISource.h"
#include "platform/frames/SampleBuffer.h"
#include "platform/object/Property.h"

namespace vela {

class NDIReceiveSource;

// The delegates are held weakly, and called on the queues that were given with them.
class NDIReceiveSourceVideoDelegate {
public:
    virtual ~NDIReceiveSourceVideoDelegate() = default;
    virtual void sourceDidOutputVideoSampleBuffer(NDIReceiveSource& source, const SampleBufferRef& buffer) = 0;
    // It is silent, for that reason; until the next picture.
    virtual void sourceDidFail(NDIReceiveSource&, const QString& /*reason*/) {}
};

class NDIReceiveSourceAudioDelegate {
public:
    virtual ~NDIReceiveSourceAudioDelegate() = default;
    virtual void sourceDidOutputAudioSampleBuffer(NDIReceiveSource& source, const SampleBufferRef& buffer) = 0;
    virtual void sourceUpdatedChannelCount(NDIReceiveSource&, unsigned /*channelCount*/) {}
    // There is no connection to it; until the next sound. Only while nobody takes its pictures.
    virtual void sourceDidFail(NDIReceiveSource&, const QString& /*reason*/) {}
};

class NDIReceiveSourcePTZDelegate {
public:
    virtual ~NDIReceiveSourcePTZDelegate() = default;
    // About once a second while a sender is connected, with NDIReceiveSourcePTZSupported.
    virtual void sourceDidUpdatePTZValues(NDIReceiveSource& source, const QVariantMap& values) = 0;
};

// The receiving end of one source on the network. It is connected while somebody takes its pictures or sound, and ten
// seconds longer, as a camera is often wanted again soon. A delegate that has ten buffers waiting loses the next. Safe
// from any thread, and never waits for the network.
class NDIReceiveSource : public NDISource {
public:
    explicit NDIReceiveSource(const NDISourceRecord& source);
    ~NDIReceiveSource() override;

    const NDISourceRecord& source() const { return source_; }
    const QString& IPAddress() const { return source_.address; } // with the port
    QString description() const override;

    // What the sender has told, only to be read.
    Property<std::optional<NDIMetadata>> senderMetadata{this, "senderMetadata"};
    Property<QUrl> remoteControlURL{this, "remoteControlURL"}; // whatever the sender says
    Property<bool> connected{this, "connected"};               // until it is given up, after two seconds
    Property<unsigned> channelCount{this, "channelCount", 2u};
    Property<bool> ptzSupported{this, "ptzSupported"};

    // Each is called until another takes its place; without a queue nobody is.
    void setVideoDelegate(const Weak<NDIReceiveSourceVideoDelegate>& delegate, const Queue& queue);
    // For who joins a sender that stands still: the video delegate gets the latest picture once more.
    void repeatPicture();
    void setAudioDelegate(const Weak<NDIReceiveSourceAudioDelegate>& delegate, const Queue& queue);
    void setPTZDelegate(const Weak<NDIReceiveSourcePTZDelegate>& delegate, const Queue& queue);
    // Whether pictures or sound are taken.
    bool isWanted() const;

    void setLowBandwidth(bool isLow);

    void setPreviewTally(bool isOn) { setTally(&NDITally::onPreview, isOn); }
    void setProgramTally(bool isOn) { setTally(&NDITally::onProgram, isOn); }

    // Sends the commands that the keys below make up, clipped to their ranges.
    void updatePTZValues(const QVariantMap& values);

protected:
    void setup() override { setMetadata({}); }

private:
    template <typename Delegate> struct Listener {
        Weak<Delegate> delegate;
        Queue queue;  // none while nobody listens
        int turn = 0; // which of all that have listened
        std::shared_ptr<std::atomic<int>> waiting = std::make_shared<std::atomic<int>>(0);
    };
    // A connection, and the thread that makes it, waits for what it brings, and ends it.
    struct Reception;

    template <typename Delegate> void listen(Listener<Delegate>& listener, const Weak<Delegate>&, const Queue&);
    template <typename Delegate> Listener<Delegate> present(const Listener<Delegate>& listener) const;
    template <typename Delegate, typename Call> void deliver(const Listener<Delegate>& listener, Call call);
    void follow(bool isPatient);
    void setReceiver(std::shared_ptr<NDIRuntime::Receiver> receiver);
    void tellSender(std::function<void(NDIRuntime::Receiver&)> call);
    void setTally(bool NDITally::*flag, bool isOn);
    void steer(const NDIPTZCommand& command);
    void setConnectionMetadata(NDIRuntime::Receiver& receiver) const;
    void metadataWasUpdated() override;

    // On a reception's thread.
    void tellFailure(Reception& reception, const QString& reason, bool concernsSound);
    bool isTurnOf(Reception& reception, int64_t timecode);
    void process(const NDIAudioFrame& frame);
    void updatePTZSupported(bool isSupported);
    void handleIncomingMetadata(const QVariantMap& element) override;

    const NDISourceRecord source_;

    mutable std::mutex mutex_; // guards the rest
    bool lowBandwidth_ = false;
    Listener<NDIReceiveSourceVideoDelegate> video_;
    Listener<NDIReceiveSourceAudioDelegate> audio_;
    Listener<NDIReceiveSourcePTZDelegate> ptz_;
    int turns_ = 0;
    std::shared_ptr<Reception> reception_;
    std::shared_ptr<NDIRuntime::Receiver> receiver_; // the latest that a reception has made
    int soundFrom_ = 0;                              // the number of that reception
    int64_t soundTime_ = 0;
    Timer idleTimer_;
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
