#include "app/kinds/devices/decklink/NMMDeckLinkCaptureDevice.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/shell/settings/HYUserDefaults.h"
#include "app/kinds/devices/decklink/DeckLinkFormatIdentifiers.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

FormatRef bestForTheShow(const QList<FormatRef>& formats) {
    std::vector<FormatDescription> descriptions;
    for (const FormatRef& format : formats) descriptions.push_back(*format);
    return formats.value(HYMovieUtilities::bestVideoFormatMatchForVideoSize(
        HYUserDefaults::userDefaultSizeForKey("HYDeviceDefaultFallbackVideoFormat"), descriptions));
}

} // namespace

NMMDeckLinkCaptureDevice::NMMDeckLinkCaptureDevice(const Ref<DeckLinkDevice>& device) : device(device) {
    if (device->identifier != 0) deviceIdentifier = QString::number(device->identifier);
    modelIdentifier = device->modelName;
    displayName = device->displayName;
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

// What the card refuses stays as it was.
void NMMDeckLinkCaptureDevice::loadSettings(const QVariantMap& settings) {
    const auto text = [&](const char* key) { return stringValue(settings[key]).value_or(QString()); };
    const auto& pictures = device->card.captureVideoFormatDescriptions;
    const QString video = text("videoFormatIdentifier");
    (void)device->setCaptureActiveVideoConnection(text("videoConnection"));
    (void)device->setCaptureActiveVideoFormatDescription(
        video.isEmpty() ? bestForTheShow(pictures) : deckLinkFormatWithIdentifier(video, pictures));
    (void)device->setCaptureActiveAudioConnection(text("audioConnection"));
    (void)device->setCaptureActiveAudioFormatDescription(
        deckLinkFormatWithIdentifier(text("audioFormatIdentifier"), device->card.captureAudioFormatDescriptions));
}

QVariantMap NMMDeckLinkCaptureDevice::saveSettings() const {
    const DeckLinkCaptureSettings active = device->captureSettings();
    QVariantMap settings{{"videoConnection", active.videoConnection},
                         {"videoFormatIdentifier", deckLinkFormatIdentifier(active.videoFormat)},
                         {"audioConnection", active.audioConnection},
                         {"audioFormatIdentifier", deckLinkFormatIdentifier(active.audioFormat)}};
    settings.removeIf([](QVariantMap::iterator entry) { return entry->toString().isEmpty(); });
    return settings;
}

AudioStreamDescription NMMDeckLinkCaptureDevice::audioDescription() const {
    const FormatRef format = device->captureSettings().audioFormat;
    return format ? format->audio : AudioStreamDescription();
}

QStringList NMMDeckLinkCaptureDevice::audioChannels() const {
    QStringList names;
    const uint32_t count = audioDescription().channelsPerFrame;
    for (uint32_t channel = 1; channel <= count; ++channel) names.append(QStringLiteral("Ch. %1").arg(channel));
    return names;
}

} // namespace vela
