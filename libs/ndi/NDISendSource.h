#pragma once

#include "libs/ndi/NDISource.h"
#include "platform/frames/SampleBuffer.h"

namespace vela {

class NDIReceiveSource;
class NDISendSource;

// Called on the thread that is sending: a sender that is given nothing notices nothing.
class NDISendSourceDelegate {
public:
    virtual ~NDISendSourceDelegate() = default;
    virtual void sourceIsOnPreview(NDISendSource& source, bool isOnPreview, bool isOnProgram) = 0;
    virtual void sourceUpdatedConnections(NDISendSource& source, unsigned connections) = 0;
    // As NDIMetadata displays it, with what one element has said.
    virtual void sourceReceivedReceiverMetadata(NDISendSource& source, const QVariantMap& metadata) = 0;
};

// Publishes one source, from its making until it is destroyed. Safe from any thread.
class NDISendSource : public NDISource {
public:
    // A null name is "Unnamed". Null without a runtime, or when that refuses.
    static Ref<NDISendSource> create(const QString& name, const QStringList& groups,
                                     const Weak<NDISendSourceDelegate>& delegate);
    NDISendSource(const QString& name, std::shared_ptr<NDIRuntime::Sender> sender,
                  const Weak<NDISendSourceDelegate>& delegate);

    // Returns when it is sent; without receivers it is dropped. Pictures and sound may come from a thread each, and
    // the timecodes of each count from the first that was sent.
    void sendSampleBuffer(const SampleBufferRef& buffer);
    // Halves the sound until its pieces have at most that many samples, and sends each when it is due.
    void splitAndSendAudioBuffer(const SampleBufferRef& buffer, const Queue& splitQueue, const Queue& sendQueue,
                                 int maxSplitBufferSize);

    // Sends that are under way end first; later ones do nothing.
    void destroy();

    unsigned connections() const { return connections_; }

    // What receivers take when this sender is gone. May be null.
    Ref<NDIReceiveSource> failsafe() const;
    void setFailsafe(const Ref<NDIReceiveSource>& source);

private:
    std::shared_ptr<NDIRuntime::Sender> sender() const;
    void poll(NDIRuntime::Sender& sender);
    int64_t timecodeOf(const SampleBuffer& buffer, std::optional<MediaTime>& initial);
    void handleIncomingMetadata(const QVariantMap& element) override;
    void metadataWasUpdated() override;

    const Weak<NDISendSourceDelegate> delegate_;
    std::atomic<unsigned> connections_ = 0;
    std::mutex pollMutex_; // keeps reports in their order; taken before the next

    mutable std::mutex senderMutex_; // guards the rest
    std::shared_ptr<NDIRuntime::Sender> sender_;
    Ref<NDIReceiveSource> failsafe_;
    std::optional<MediaTime> initialVideoTimestamp_, initialAudioTimestamp_;
};

} // namespace vela
