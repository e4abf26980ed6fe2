#pragma once

#include "platform/threads/Queue.h"
#include "platform/vendors/decklink/DeckLinkDriver.h"
#include "platform/vendors/decklink/HYPlaybackDeckLinkDevice.h"

namespace vela {

class DeckLinkDeviceCaptureDelegate {
public:
    virtual ~DeckLinkDeviceCaptureDelegate() = default;
    // All on the queue that was given with the delegate. Only pictures are dropped, when it can't keep up.
    virtual void deckLinkDeviceDidCaptureSampleBuffer(const SampleBufferRef& buffer) = 0;
    virtual void deckLinkDeviceDidDropVideoSampleBuffer(const SampleBufferRef& buffer) = 0;
    // Each second for as long as it lasts; the device tries again by itself.
    virtual void deckLinkDeviceDidFail(const Error& error) = 0;
};

// One connected card, with what is chosen for its input and its output. Safe from any thread; only `openPlayback` waits
// for the driver.
class DeckLinkDevice : public HYPlaybackDeckLinkDevice {
public:
    DeckLinkDevice(std::shared_ptr<DeckLinkDriver> driver, const DeckLinkCard& card);
    ~DeckLinkDevice() override;
    const DeckLinkCard card;

    // ---- Capture

    // At first the first of each list. What the card does not list is refused; a running input follows a change.
    DeckLinkCaptureSettings captureSettings() const;
    Result<void> setCaptureActiveVideoConnection(const QString& connection);
    Result<void> setCaptureActiveAudioConnection(const QString& connection);
    Result<void> setCaptureActiveVideoFormatDescription(const FormatRef& format);
    Result<void> setCaptureActiveAudioFormatDescription(const FormatRef& format);
    // Joins a capture group; none leaves it. Cards that have no groups ignore it.
    void setCaptureGroupID(std::optional<int> group);

    // The input runs while the token lives, or that of somebody else. One run serves both media.
    [[nodiscard]] Token startCapture();
    // For Video or Audio. Held weakly; an empty one detaches.
    void setCaptureDelegate(MediaType type, const Weak<DeckLinkDeviceCaptureDelegate>& delegate, const Queue& queue);
    bool isVideoInputSignalLocked() const;

    // ---- Playback

    DeckLinkPlaybackSettings playbackSettings() const;
    // Null is none.
    Result<void> setPlaybackActiveVideoFormatDescription(const FormatRef& format);
    Result<void> setPlaybackActiveAudioFormatDescription(const FormatRef& format);
    Result<void> setPlaybackActiveKeyingMode(const QString& mode, double alpha);
    Result<std::unique_ptr<DeckLinkOutput>> openPlayback(const DeckLinkPlaybackSettings& settings) const;

private:
    class Delivery;
    template <typename T> Result<void> choose(T& setting, const T& wanted, const QList<T>& offered);
    void updateInputSoon();
    void updateInput();

    const std::shared_ptr<DeckLinkDriver> driver_;
    const std::shared_ptr<Delivery> delivery_; // all that the driver's threads touch
    std::atomic<int> runs_ = 0;

    mutable std::mutex mutex_; // for the next two
    DeckLinkCaptureSettings capture_;
    DeckLinkPlaybackSettings playback_;

    // The rest belongs to the queue.
    const Queue queue_{QStringLiteral("DeckLinkDevice")};
    std::shared_ptr<DeckLinkInput> input_;
    DeckLinkCaptureSettings inputSettings_;
    double openedAt_ = 0;
    Timer watch_;
};

} // namespace vela
