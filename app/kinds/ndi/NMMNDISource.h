#pragma once

#include "app/kinds/devices/NMMCaptureDevice.h"
#include "libs/ndi/NDIReceiveSource.h"

namespace vela {

// One NDI source as a capture device with pictures and sound. It counts as connected for as long as it is known.
class NMMNDISource : public NMMCaptureDevice,
                     public NDIReceiveSourceVideoDelegate,
                     public NDIReceiveSourceAudioDelegate,
                     public NDIReceiveSourcePTZDelegate,
                     public NDISourceMetadataDelegate {
public:
    explicit NMMNDISource(const Ref<NDIReceiveSource>& source) : source(source) {}

    const Ref<NDIReceiveSource> source;
    // As the show that leads wishes it.
    Property<bool> lowBandwidth{this, "lowBandwidth", false, &NMMNDISource::bandwidthWasSet};
    // What the sender says about itself, by label; empty until it has said anything.
    QVariantMap metadata() const;

    HYDeviceType deviceType() const override { return HYDeviceType::NDI; }
    bool hasMediaType(MediaType type) const override { return type == MediaType::Video || type == MediaType::Audio; }
    void startMediaType(MediaType type, const Queue& queue) override;
    void stopMediaType(MediaType type) override;
    void repeatPicture() override { source->repeatPicture(); }
    void loadSettings(const QVariantMap& settings) override;
    QVariantMap saveSettings() const override;
    void receiveFor(const QList<QVariantMap>& settingsOfShows) override;
    AudioStreamDescription audioDescription() const override;
    QStringList linkedDeviceIdentifiersWithMediaType(MediaType) const override { return {deviceIdentifier()}; }
    void setTally(bool isOnPreview, bool isOnProgram) override;
    void updatePTZValues(const QVariantMap& values) override;

    void sourceDidOutputVideoSampleBuffer(NDIReceiveSource&, const SampleBufferRef& buffer) override;
    void sourceDidFail(NDIReceiveSource&, const QString& reason) override;
    void sourceDidOutputAudioSampleBuffer(NDIReceiveSource&, const SampleBufferRef& buffer) override;
    void sourceDidUpdatePTZValues(NDIReceiveSource&, const QVariantMap& values) override;
    void sourceDidOutputMetadata(NDISource&, const QVariantMap& element, const MediaTime&) override;

protected:
    void setup() override;

private:
    void bandwidthWasSet() { reportSettings(); }

    Token channelCount_;

    mutable std::mutex formatMutex_;
    AudioStreamDescription audioDescription_{
        .sampleRate = 48000, .formatId = fourCharCode("lpcm"), .channelsPerFrame = 2, .bitsPerChannel = 32};

    QVariantMap ptzValues_; // the main thread's
};

} // namespace vela
