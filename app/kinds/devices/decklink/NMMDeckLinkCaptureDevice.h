#pragma once

#include "app/kinds/devices/NMMCaptureDevice.h"
#include "platform/vendors/decklink/DeckLinkDevice.h"

namespace vela {

// The input of a DeckLink card. It runs while its pictures or its sound are taken, in the format that was chosen: it
// does not follow the signal.
class NMMDeckLinkCaptureDevice : public NMMCaptureDevice, public DeckLinkDeviceCaptureDelegate {
public:
    explicit NMMDeckLinkCaptureDevice(const Ref<DeckLinkDevice>& device);
    const Ref<DeckLinkDevice> device;

    // Lets the input lock to its signal, for as long as the token lives. Nothing is delivered before `startMediaType`.
    [[nodiscard]] Token initializeCapture() { return device->startCapture(); }
    // Set a format that the user has chosen. Until then the input has the best for the show's size. Whoever changes
    // something says `captureDeviceHasNewSettings` afterwards.
    Result<void> changeVideoFormat(const FormatRef& format);
    Result<void> changeAudioFormat(const FormatRef& format);

    HYDeviceType deviceType() const override { return HYDeviceType::DeckLink; }
    bool hasMediaType(MediaType type) const override { return type == MediaType::Video || type == MediaType::Audio; }
    void startMediaType(MediaType type, const Queue& queue) override;
    void stopMediaType(MediaType type) override;
    void loadSettings(const QVariantMap& settings) override;
    QVariantMap saveSettings() const override;
    AudioStreamDescription audioDescription() const override;

private:
    QStringList persistedSettings() const override;
    void followSizeOfShow() override;
    void deckLinkDeviceDidCaptureSampleBuffer(const SampleBufferRef& buffer) override;
    void deckLinkDeviceDidDropVideoSampleBuffer(const SampleBufferRef& buffer) override;
    void deckLinkDeviceDidFail(const Error& error) override;
    Token& runOf(MediaType type) { return type == MediaType::Video ? videoRun_ : audioRun_; }

    std::atomic<bool> isFormatChosen_ = false;
    Token videoRun_, audioRun_; // each belongs to the queue of its medium
};

} // namespace vela
