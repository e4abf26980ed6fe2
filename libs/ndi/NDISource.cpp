#include "libs/ndi/NDISource.h"

#include "libs/ndi/NDIFrames.h"
#include "libs/ndi/SimpleXMLParser.h"

namespace vela {

constexpr int mostWaiting = 10; // texts; a peer may send them faster than anybody can hear them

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
    if (!delegate || !queue || waitingMetadata_ >= mostWaiting) return;
    ++waitingMetadata_;
    QList<QVariantMap> elements;
    SimpleXMLParser::parseXMLData(frame.text, [&](const QVariantMap& element) { elements.append(element); });
    queue.async([self = refOf(this), delegate, elements, timecode = MediaTime(frame.timecode, NDITimescale)] {
        for (const QVariantMap& element : elements) delegate->sourceDidOutputMetadata(*self, element, timecode);
        --self->waitingMetadata_;
    });
}

} // namespace vela
