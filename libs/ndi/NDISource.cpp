#include "libs/ndi/NDISource.h"

#include "libs/ndi/NDIFrames.h"
#include "libs/ndi/SimpleXMLParser.h"

namespace vela {

NDISource::NDISource(const QString& name)
    : queue_("com.nemba.NDI.source." + name, Queue::Serial, Queue::Quality::UserInteractive), name_(name) {}

std::optional<NDIMetadata> NDISource::metadata() const {
    std::lock_guard lock(mutex_);
    return metadata_;
}

void NDISource::setMetadata(const NDIMetadata& metadata) {
    {
        std::lock_guard lock(mutex_);
        metadata_ = metadata;
    }
    metadataWasUpdated();
}

void NDISource::setMetadataDelegate(const Weak<NDISourceMetadataDelegate>& delegate, const Queue& queue) {
    std::lock_guard lock(mutex_);
    metadataDelegate_ = delegate;
    metadataDelegateQueue_ = queue;
}

void NDISource::processMetadataFrame(const NDIMetadataFrame& frame) {
    if (NDIMetadata::containsMetadata(frame.text))
        return SimpleXMLParser::parseXMLData(frame.text, [this](auto& element) { handleIncomingMetadata(element); });

    std::unique_lock lock(mutex_);
    const auto delegate = metadataDelegate_.lock();
    const Queue queue = metadataDelegateQueue_;
    lock.unlock();
    if (!delegate || !queue) return;
    SimpleXMLParser::parseXMLData(frame.text, [&](const QVariantMap& element) {
        queue.async([self = refOf(this), delegate, element, timecode = MediaTime(frame.timecode, NDITimescale)] {
            delegate->sourceDidOutputMetadata(*self, element, timecode);
        });
    });
}

} // namespace vela
