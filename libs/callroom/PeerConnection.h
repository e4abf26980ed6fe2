#pragma once

#include "libs/callroom/CallRate.h"
#include "libs/callroom/CallStatistics.h"
#include "libs/callroom/GStreamer.h"
#include "platform/threads/Queue.h"

namespace vela {

// One WebRTC connection with a browser, VP8 and Opus both ways, for which this end makes the offer. Made, used and
// freed on one queue; once it is freed no handler runs.
class PeerConnection : public std::enable_shared_from_this<PeerConnection> {
public:
    struct Handlers {
        // On the queue, where they may free the connection.
        std::function<void(const QString& sdp)> offer;
        std::function<void(int line, const QString& candidate)> candidate;
        Block connected;                              // the partner's first packet has come
        std::function<void(const QString& why)> lost; // nothing comes any more, or never did
        std::function<void(const CallStatistics&)> statistics;
        // Each on a thread of its own, when it is due.
        std::function<void(const PixelBufferRef&)> picture;
        std::function<void(const SampleBufferRef&)> sound;
    };
    PeerConnection(const Queue& queue, Handlers handlers) : queue_(queue), handlers_(std::move(handlers)) {}
    ~PeerConnection();

    Result<void> start(const QStringList& iceServers);
    void setAnswer(const QString& sdp);
    void addCandidate(int line, const QString& candidate);

    // See RTSRemoteCommunicator.
    void pushPicture(const PixelBufferRef& picture, uint64_t hostTime);
    void pushSound(const SampleBuffer& sound, uint64_t hostTime);

private:
    struct Counts {
        double time = 0;
        guint64 sent = 0, received = 0, pictures = 0;
        gint64 lost = 0;
        double roundTripTime = 0, fractionLost = 0; // as the partner reports them
    };
    // For any thread and any time: a function that runs its argument on the queue, if the connection is still there.
    auto poster();
    GstPtr<GstElement> element(const char* name) const;
    void configure(const QStringList& iceServers);
    void connectSignals();
    void createOffer();
    void receive(GstPad* pad);
    void notePacket();
    void deliver(GstSample* sample);
    void tick();
    void account(Counts now);
    static Counts countsOf(const GstStructure* reports);

    const Queue queue_;
    const Handlers handlers_;
    GstPtr<GstElement> pipeline_, webrtc_, pictureInput_, soundInput_, encoder_;
    Timer timer_;
    double startTime_ = 0;
    bool hasAnswer_ = false;
    uint64_t nextPictureTime_ = 0;
    CallRate rate_;
    Counts counts_;

    // Shared with the threads that receive.
    std::atomic<double> lastPacketTime_ = 0;
    std::atomic<guint64> pictureCount_ = 0;
    std::atomic<QSize> pictureSize_{QSize(0, 0)};
    std::atomic<bool> receivesPicture_ = false, receivesSound_ = false;
    int64_t soundPosition_ = callSampleRate; // players pass over time 0
};

} // namespace vela
