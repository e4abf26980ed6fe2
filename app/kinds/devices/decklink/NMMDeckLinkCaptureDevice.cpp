#include "app/kinds/devices/decklink/NMMDeckLinkCaptureDevice.h"

#include "app/kinds/devices/CaptureFormats.h"
#include "app/kinds/devices/decklink/DeckLinkFormatIdentifiers.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

FormatRef formatForShow(const QList<FormatRef>& formats, QSize size) {
    std::vector<FormatDescription> descriptions;
    for (const FormatRef& format : formats) descriptions.push_back(*format);
    return formats.value(bestFormatForShow(size, descriptions));
}

} // namespace

NMMDeckLinkCaptureDevice::NMMDeckLinkCaptureDevice(const Ref<DeckLinkDevice>& device) : device(device) {
    if (device->identifier != 0) deviceIdentifier = QString::number(device->identifier);
    modelIdentifier = device->modelName;
    displayName = device->displayName;
    setAudioChannelCount(int(audioDescription().channelsPerFrame));
}

void NMMDeckLinkCaptureDevice::startMediaType(MediaType type, const Queue& queue) {
    if (!hasMediaType(type)) return;
    device->setCaptureDelegate(type, weakOf(this), queue);
    runOf(type) = device->startCapture();
}

void NMMDeckLinkCaptureDevice::stopMediaType(MediaType type) {
    if (!hasMediaType(type)) return;
    device->setCaptureDelegate(type, {}, {});
    runOf(type).reset();
}

void NMMDeckLinkCaptureDevice::deckLinkDeviceDidCaptureSampleBuffer(const SampleBufferRef& buffer) {
    if (const auto listener = delegate()) listener->captureDeviceDidOutputSampleBuffer(*this, buffer);
}

void NMMDeckLinkCaptureDevice::deckLinkDeviceDidDropVideoSampleBuffer(const SampleBufferRef& buffer) {
    if (const auto listener = delegate()) listener->captureDeviceDidDropSampleBuffer(*this, buffer);
}

void NMMDeckLinkCaptureDevice::deckLinkDeviceDidFail(const Error& error) {
    if (const auto listener = delegate()) listener->captureDeviceDidFail(*this, error.localizedDescription());
}

QStringList NMMDeckLinkCaptureDevice::persistedSettings() const {
    return {"videoConnection", "videoFormatIdentifier", "audioConnection", "audioFormatIdentifier"};
}

Result<void> NMMDeckLinkCaptureDevice::changeVideoFormat(const FormatRef& format) {
    const auto result = device->setCaptureActiveVideoFormatDescription(format);
    if (result) isFormatChosen_ = true;
    return result;
}

Result<void> NMMDeckLinkCaptureDevice::changeAudioFormat(const FormatRef& format) {
    const auto result = device->setCaptureActiveAudioFormatDescription(format);
    setAudioChannelCount(int(audioDescription().channelsPerFrame));
    return result;
}

void NMMDeckLinkCaptureDevice::followSizeOfShow() {
    if (!isFormatChosen_)
        (void)device->setCaptureActiveVideoFormatDescription(
            formatForShow(device->card.captureVideoFormatDescriptions, sizeOfShow));
}

// What the card refuses stays as it was.
void NMMDeckLinkCaptureDevice::loadSettings(const QVariantMap& settings) {
    const auto text = [&](const char* key) { return stringValue(settings[key]).value_or(QString()); };
    (void)device->setCaptureActiveVideoConnection(text("videoConnection"));
    const QString format = text("videoFormatIdentifier");
    isFormatChosen_ = !format.isEmpty() && !boolValue(settings[formatFollowsShowKey]).value_or(false);
    if (isFormatChosen_)
        (void)device->setCaptureActiveVideoFormatDescription(
            deckLinkFormatWithIdentifier(format, device->card.captureVideoFormatDescriptions));
    followSizeOfShow();
    (void)device->setCaptureActiveAudioConnection(text("audioConnection"));
    (void)device->setCaptureActiveAudioFormatDescription(
        deckLinkFormatWithIdentifier(text("audioFormatIdentifier"), device->card.captureAudioFormatDescriptions));
    setAudioChannelCount(int(audioDescription().channelsPerFrame));
}

QVariantMap NMMDeckLinkCaptureDevice::saveSettings() const {
    const DeckLinkCaptureSettings active = device->captureSettings();
    QVariantMap settings{{"videoConnection", active.videoConnection},
                         {"videoFormatIdentifier", deckLinkFormatIdentifier(active.videoFormat)},
                         {"audioConnection", active.audioConnection},
                         {"audioFormatIdentifier", deckLinkFormatIdentifier(active.audioFormat)}};
    settings.removeIf([](QVariantMap::iterator entry) { return entry->toString().isEmpty(); });
    if (!isFormatChosen_) settings.insert(formatFollowsShowKey, true);
    return settings;
}

AudioStreamDescription NMMDeckLinkCaptureDevice::audioDescription() const {
    const FormatRef format = device->captureSettings().audioFormat;
    return format ? format->audio : AudioStreamDescription();
}

} // namespace vela
