#pragma once

#include "libs/ndi/NDIMetadata.h"
#include "platform/frames/MediaTime.h"
#include "platform/object/Object.h"
#include "platform/threads/Queue.h"
#include "platform/vendors/ndi/NDIRuntime.h"

#include <atomic>
#include <mutex>

namespace vela {

class NDISource;

class NDISourceMetadataDelegate {
public:
    virtual ~NDISourceMetadataDelegate() = default;
    // Brings an element, {name: {attribute: value}}, of a text that is not in NDI's own vocabulary.
    virtual void sourceDidOutputMetadata(NDISource& source, const QVariantMap& element, const MediaTime& timecode) = 0;
};

// What a sender and a receiver share: the tally, and the metadata that goes to and fro. Safe from any thread.
class NDISource : public Object {
public:
    const QString& name() const { return name_; }

    bool previewTally() const { return tallyState_.load().onPreview; }
    bool programTally() const { return tallyState_.load().onProgram; }

    // What peers are told about this end.
    std::optional<NDIMetadata> metadata() const;
    void setMetadata(const NDIMetadata& metadata);

    void setMetadataDelegate(const Weak<NDISourceMetadataDelegate>& delegate, const Queue& queue);

protected:
    explicit NDISource(const QString& name);

    void processMetadataFrame(const NDIMetadataFrame& frame);
    // An element in NDI's own vocabulary, on the thread that processes the frame.
    virtual void handleIncomingMetadata(const QVariantMap& element) = 0;
    virtual void metadataWasUpdated() = 0;

    const Queue queue_;
    std::atomic<NDITally> tallyState_;

private:
    const QString name_;
    mutable std::mutex mutex_;
    std::optional<NDIMetadata> metadata_;
    Weak<NDISourceMetadataDelegate> metadataDelegate_;
    Queue metadataDelegateQueue_;
    std::atomic<int> waitingMetadata_ = 0;
};

} // namespace vela
