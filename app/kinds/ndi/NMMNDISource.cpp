#include "app/kinds/ndi/NMMNDISource.h"

#include "platform/data/Values.h"

#include <span>

namespace vela {

namespace {

// Ours and the library's. Cameras report only the first four.
constexpr size_t reportedPTZKeys = 4;
constexpr std::pair<const QString*, const QString*> ptzKeys[] = {
    {&HYDevicePTZSupported, &NDIReceiveSourcePTZSupported},
    {&HYDevicePTZPan, &NDIReceiveSourcePTZPan},
    {&HYDevicePTZTilt, &NDIReceiveSourcePTZTilt},
    {&HYDevicePTZZoom, &NDIReceiveSourcePTZZoom},
    {&HYDevicePTZPanSpeed, &NDIReceiveSourcePTZPanSpeed},
    {&HYDevicePTZTiltSpeed, &NDIReceiveSourcePTZTiltSpeed},
    {&HYDevicePTZZoomSpeed, &NDIReceiveSourcePTZZoomSpeed},
    {&HYDevicePTZStorePreset, &NDIReceiveSourcePTZStorePreset},
    {&HYDevicePTZRecallPreset, &NDIReceiveSourcePTZRecallPreset},
    {&HYDevicePTZRecallSpeed, &NDIReceiveSourcePTZRecallSpeed}};

// Where nothing is set it comes in full.
bool wishesLowBandwidth(const QVariantMap& settings) {
    return boolValue(settings["lowBandwidth"]).value_or(false);
}

} // namespace

void NMMNDISource::setup() {
    deviceIdentifier = source->name();
    modelIdentifier = NDIModelIdentifier;
    displayName = source->name() + " @" + source->IPAddress();

    NDIMetadata own = *source->metadata();
    own.sessionName = own.productLongName = own.productShortName = own.productVersion = own.serialNumber = "";
    source->setMetadata(own);
    source->setPTZDelegate(weakOf(this), Queue::main());
    source->setMetadataDelegate(weakOf(this), Queue::main());
    channelCount_ = source->channelCount.observe(
        this, [this](unsigned count) { setAudioChannelCount(int(count)); }, Initial | New);
}

QVariantMap NMMNDISource::metadata() const {
    const auto said = source->senderMetadata();
    return said ? said->displayRepresentation() : QVariantMap();
}

// ---- Pictures and sound

void NMMNDISource::startMediaType(MediaType type, const Queue& queue) {
    if (type == MediaType::Video) source->setVideoDelegate(weakOf(this), queue);
    if (type == MediaType::Audio) source->setAudioDelegate(weakOf(this), queue);
}

void NMMNDISource::stopMediaType(MediaType type) {
    startMediaType(type, {});
}

void NMMNDISource::sourceDidOutputVideoSampleBuffer(NDIReceiveSource&, const SampleBufferRef& buffer) {
    if (const auto wrapper = delegate()) wrapper->captureDeviceDidOutputSampleBuffer(*this, buffer);
}

void NMMNDISource::sourceDidFail(NDIReceiveSource&, const QString& reason) {
    if (const auto wrapper = delegate()) wrapper->captureDeviceDidFail(*this, reason);
}

void NMMNDISource::sourceDidOutputAudioSampleBuffer(NDIReceiveSource&, const SampleBufferRef& buffer) {
    {
        std::lock_guard lock(formatMutex_);
        audioDescription_ = buffer->format->audio;
    }
    if (const auto wrapper = delegate()) wrapper->captureDeviceDidOutputSampleBuffer(*this, buffer);
}

AudioStreamDescription NMMNDISource::audioDescription() const {
    std::lock_guard lock(formatMutex_);
    return audioDescription_;
}

// ---- Settings

void NMMNDISource::loadSettings(const QVariantMap& settings) {
    lowBandwidth = wishesLowBandwidth(settings);
}

QVariantMap NMMNDISource::saveSettings() const {
    return {{"lowBandwidth", lowBandwidth()}};
}

void NMMNDISource::receiveFor(const QList<QVariantMap>& settingsOfShows) {
    source->setLowBandwidth(settingsOfShows.isEmpty() ? lowBandwidth()
                                                      : std::ranges::all_of(settingsOfShows, wishesLowBandwidth));
}

// ---- Tally, steering and metadata

void NMMNDISource::setTally(bool isOnPreview, bool isOnProgram) {
    source->setPreviewTally(isOnPreview);
    source->setProgramTally(isOnProgram);
}

void NMMNDISource::updatePTZValues(const QVariantMap& values) {
    QVariantMap commands;
    for (const auto& [ours, theirs] : ptzKeys)
        if (values.contains(*ours)) commands.insert(*theirs, values[*ours]);
    source->updatePTZValues(commands);
}

void NMMNDISource::sourceDidUpdatePTZValues(NDIReceiveSource&, const QVariantMap& values) {
    for (const auto& [ours, theirs] : std::span(ptzKeys).first(reportedPTZKeys))
        if (values.contains(*theirs)) ptzValues_.insert(*ours, values[*theirs]);
    if (const auto wrapper = delegate()) wrapper->captureDeviceDidUpdatePTZValues(*this, ptzValues_);
}

void NMMNDISource::sourceDidOutputMetadata(NDISource&, const QVariantMap& element, const MediaTime&) {
    if (const auto wrapper = delegate()) wrapper->captureDeviceDidOutputMetadata(*this, element);
}

} // namespace vela
