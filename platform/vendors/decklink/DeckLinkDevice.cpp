#include "platform/vendors/decklink/DeckLinkDevice.h"

#include "platform/threads/HostClock.h"
#include "platform/vendors/decklink/CaptureGrid.h"

namespace vela {

namespace {

constexpr Seconds watchInterval(1);
constexpr double signalPatience = 3; // s that an input may take to lock
constexpr double signalMemory = 1;   // s
constexpr int waitingPicturesLimit = 4;

bool isSame(const QString& one, const QString& other) {
    return one == other;
}

bool isSame(const FormatRef& one, const FormatRef& other) {
    return one && other ? *one == *other : one == other;
}

} // namespace

// Takes samples from the driver's threads to the delegates' queues.
class DeckLinkDevice::Delivery : public std::enable_shared_from_this<Delivery> {
public:
    struct Target {
        Weak<DeckLinkDeviceCaptureDelegate> delegate;
        Queue queue;
    };
    std::atomic<double> lastPictureAt = -INFINITY;

    void setTarget(MediaType type, const Target& target) {
        std::lock_guard lock(mutex_);
        (type == MediaType::Video ? video_ : audio_) = target;
    }

    void receive(const std::shared_ptr<SampleBuffer>& sample, const DeckLinkMode& mode) {
        if (sample->mediaType() == MediaType::Audio)
            return tell(MediaType::Audio, [sample](auto& to) { to.deckLinkDeviceDidCaptureSampleBuffer(sample); });
        lastPictureAt = hostSeconds();
        sample->timing = {mode.frameDuration,
                          CaptureGrid::shared().place(sample->presentationTime().seconds(), mode.frameDuration)};
        if (waiting_.use_count() > waitingPicturesLimit) { // its pixels go back to the card at once
            sample->image = nullptr;
            return tell(MediaType::Video, [sample](auto& to) { to.deckLinkDeviceDidDropVideoSampleBuffer(sample); });
        }
        tell(MediaType::Video,
             [sample, counted = waiting_](auto& to) { to.deckLinkDeviceDidCaptureSampleBuffer(sample); });
    }

    void fail(const Error& error) {
        tell(target(MediaType::Video).delegate.expired() ? MediaType::Audio : MediaType::Video,
             [error](auto& to) { to.deckLinkDeviceDidFail(error); });
    }

private:
    Target target(MediaType type) {
        std::lock_guard lock(mutex_);
        return type == MediaType::Video ? video_ : audio_;
    }
    // Calls the delegate, unless it has left meanwhile.
    void tell(MediaType type, std::function<void(DeckLinkDeviceCaptureDelegate&)> call) {
        const Queue queue = target(type).queue;
        if (!queue) return;
        queue.async([self = shared_from_this(), type, call = std::move(call)] {
            if (const auto delegate = self->target(type).delegate.lock()) call(*delegate);
        });
    }

    std::mutex mutex_;
    Target video_, audio_;
    const std::shared_ptr<char> waiting_ = std::make_shared<char>(); // each picture on its way holds it
};

DeckLinkDevice::DeckLinkDevice(std::shared_ptr<DeckLinkDriver> driver, const DeckLinkCard& card)
    : HYPlaybackDeckLinkDevice(card.modelName, card.displayName,
                               card.persistantID != 0 ? int32_t(card.persistantID) : card.topologicalID),
      card(card),
      driver_(std::move(driver)),
      delivery_(std::make_shared<Delivery>()),
      capture_{card.captureVideoConnections.value(0), card.captureAudioConnections.value(0),
               card.captureVideoFormatDescriptions.value(0), card.captureAudioFormatDescriptions.value(0)} {}

DeckLinkDevice::~DeckLinkDevice() = default;

template <typename T> Result<void> DeckLinkDevice::choose(T& setting, const T& wanted, const QList<T>& offered) {
    const auto found = std::ranges::find_if(offered, [&](const T& each) { return isSame(each, wanted); });
    if (found == offered.end()) return deckLinkError(QStringLiteral("%1 does not offer that.").arg(displayName));
    std::lock_guard lock(mutex_);
    setting = *found;
    updateInputSoon();
    return {};
}

// ---- Capture

DeckLinkCaptureSettings DeckLinkDevice::captureSettings() const {
    std::lock_guard lock(mutex_);
    return capture_;
}

Result<void> DeckLinkDevice::setCaptureActiveVideoConnection(const QString& connection) {
    return choose(capture_.videoConnection, connection, card.captureVideoConnections);
}

Result<void> DeckLinkDevice::setCaptureActiveAudioConnection(const QString& connection) {
    return choose(capture_.audioConnection, connection, card.captureAudioConnections);
}

Result<void> DeckLinkDevice::setCaptureActiveVideoFormatDescription(const FormatRef& format) {
    return choose(capture_.videoFormat, format, card.captureVideoFormatDescriptions);
}

Result<void> DeckLinkDevice::setCaptureActiveAudioFormatDescription(const FormatRef& format) {
    return choose(capture_.audioFormat, format, card.captureAudioFormatDescriptions);
}

void DeckLinkDevice::setCaptureGroupID(std::optional<int> group) {
    if (!card.synchronizeToCaptureGroupSupported) return;
    std::lock_guard lock(mutex_);
    capture_.captureGroupID = group;
    updateInputSoon();
}

Token DeckLinkDevice::startCapture() {
    ++runs_;
    updateInputSoon();
    return Token([self = refOf(this)] {
        --self->runs_;
        self->updateInputSoon();
    });
}

void DeckLinkDevice::setCaptureDelegate(MediaType type, const Weak<DeckLinkDeviceCaptureDelegate>& delegate,
                                        const Queue& queue) {
    delivery_->setTarget(type, {delegate, queue});
}

bool DeckLinkDevice::isVideoInputSignalLocked() const {
    return hostSeconds() - delivery_->lastPictureAt < signalMemory;
}

void DeckLinkDevice::updateInputSoon() {
    queue_.async([self = refOf(this)] { self->updateInput(); });
}

void DeckLinkDevice::updateInput() {
    const DeckLinkCaptureSettings wanted = captureSettings();
    const bool isWanted = runs_ > 0 && wanted.videoFormat;
    const Error failure = input_ ? input_->failure() : Error();
    if (!isWanted || failure || wanted != inputSettings_) {
        input_.reset();
        delivery_->lastPictureAt = -INFINITY;
    }
    if (!isWanted) return watch_.cancel();
    if (!watch_.isActive())
        watch_ = Timer(queue_, watchInterval, [weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->updateInput();
        });
    if (failure) return delivery_->fail(failure);
    if (input_) {
        if (!isVideoInputSignalLocked() && hostSeconds() - openedAt_ > signalPatience)
            delivery_->fail(
                deckLinkError(QStringLiteral("There is no %1 signal. If its card was plugged in after the launch, "
                                             "velaCast must be started again.")
                                  .arg(formatName(wanted.videoFormat))));
        return;
    }

    auto opened = driver_->openInput(
        card, wanted, [delivery = delivery_, mode = DeckLinkMode::of(*wanted.videoFormat)](const auto& sample) {
            delivery->receive(sample, *mode);
        });
    if (!opened) return delivery_->fail(opened.error());
    input_ = std::move(*opened);
    inputSettings_ = wanted;
    openedAt_ = hostSeconds();
}

// ---- Playback

DeckLinkPlaybackSettings DeckLinkDevice::playbackSettings() const {
    std::lock_guard lock(mutex_);
    return playback_;
}

Result<void> DeckLinkDevice::setPlaybackActiveVideoFormatDescription(const FormatRef& format) {
    return choose(playback_.videoFormat, format, card.playbackVideoFormatDescriptions + QList{FormatRef()});
}

Result<void> DeckLinkDevice::setPlaybackActiveAudioFormatDescription(const FormatRef& format) {
    return choose(playback_.audioFormat, format, card.playbackAudioFormatDescriptions + QList{FormatRef()});
}

Result<void> DeckLinkDevice::setPlaybackActiveKeyingMode(const QString& mode, double alpha) {
    const auto result = choose(playback_.keyingMode, mode, card.playbackKeyingModes);
    std::lock_guard lock(mutex_);
    if (result) playback_.keyingAlpha = std::clamp(alpha, 0.0, 1.0);
    return result;
}

Result<std::unique_ptr<DeckLinkOutput>> DeckLinkDevice::openPlayback(const DeckLinkPlaybackSettings& settings) const {
    if (!settings.videoFormat) return deckLinkError(QStringLiteral("No video format is chosen for the card."));
    return driver_->openOutput(card, settings);
}

} // namespace vela
