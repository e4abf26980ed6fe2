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

// Publishes one source, from its making until it is destroyed. Safe from any thread; only sending waits, for the
// runtime to take the data.
class NDISendSource : public NDISource {
public:
    // Null without a runtime. A null name is "Unnamed".
    static Ref<NDISendSource> create(const QString& name, const QStringList& groups,
                                     const Weak<NDISendSourceDelegate>& delegate);
    NDISendSource(const QString& name, const QString& groups, const Weak<NDISendSourceDelegate>& delegate);
    ~NDISendSource() override;

    // Tells, on a queue of its own, whether the runtime has made the source; one that was refused is tried again. Until
    // then nothing is sent.
    void whenMade(std::function<void(bool)> handler);
    // As it is called on the network, without the machine's name. Has a number when that name is taken.
    QString sourceName() const;

    // Returns when it is sent; without receivers it is dropped. Pictures and sound may come from a thread each. Their
    // times must count from one moment, for which the time of day is taken.
    void sendSampleBuffer(const SampleBufferRef& buffer);
    // Halves the sound until its pieces have at most that many samples, and sends each when it is due.
    void splitAndSendAudioBuffer(const SampleBufferRef& buffer, const Queue& splitQueue, const Queue& sendQueue,
                                 int maxSplitBufferSize); // only tests call it

    // Later sends do nothing. The source leaves the network when those that are under way have ended.
    void destroy();

    unsigned connections() const { return connections_; }

    // What receivers take when this sender is gone. May be null.
    Ref<NDIReceiveSource> failsafe() const;
    void setFailsafe(const Ref<NDIReceiveSource>& source);

private:
    void makeSender();
    std::shared_ptr<NDIRuntime::Sender> sender() const;
    void poll(NDIRuntime::Sender& sender);
    int64_t timecodeOf(const SampleBuffer& buffer);
    void publish(NDIRuntime::Sender& sender) const;
    void handleIncomingMetadata(const QVariantMap& element) override;
    void metadataWasUpdated() override;

    const QString groups_;
    const Weak<NDISendSourceDelegate> delegate_;
    std::atomic<unsigned> connections_ = 0;
    std::mutex pollMutex_; // keeps reports in their order; taken before the next

    mutable std::mutex senderMutex_; // guards the rest
    std::shared_ptr<NDIRuntime::Sender> sender_;
    bool isDestroyed_ = false;
    QString sourceName_;
    Ref<NDIReceiveSource> failsafe_;
    std::optional<int64_t> origin_; // of the buffers' times
};

} // namespace vela
