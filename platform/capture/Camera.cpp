#include "platform/capture/Camera.h"

#include "platform/capture/CaptureRun.h"

#include <QScopeGuard>

namespace vela {

namespace {

bool offers(const CameraFormat& format, const FrameRateRange& durations) {
    return durations.minFrameDuration <= durations.maxFrameDuration &&
           std::ranges::any_of(format.videoSupportedFrameRateRanges, [&](auto& range) {
               return range.minFrameDuration <= durations.minFrameDuration &&
                      durations.maxFrameDuration <= range.maxFrameDuration;
           });
}

FrameRateRange durationsFor(const CameraFormat& format, const FrameRateRange& before) {
    if (offers(format, before)) return before;
    const auto& ranges = format.videoSupportedFrameRateRanges;
    for (auto& range : ranges) {
        if (range.maxFrameRate() < 60.1) return range; // some cameras count 60.0002
        if (range.minFrameRate() <= 60) return {{1, 60}, range.maxFrameDuration};
    }
    return ranges.isEmpty() ? FrameRateRange() : ranges.last();
}

Error notOffered() {
    return captureError(CaptureFault::Failed, QStringLiteral("The camera does not offer this."));
}

} // namespace

Result<void> Camera::setActiveInputSource(const QString& inputSourceID) {
    const auto sources = inputSources();
    const auto source = std::ranges::find(sources, inputSourceID, &CameraInputSource::inputSourceID);
    if (source == sources.end() || !connected) return notOffered();
    if (*source == activeInputSource()) return {};
    Notices notices;
    {
        std::lock_guard turn(turn_);
        if (std::lock_guard lock(mutex_); run_) run_->interrupt();
        std::lock_guard device(device_);
        const auto offer = selectInput(inputSourceID);
        if (!offer) return offer.error();
        activeInputSource.set(*source, notices);
        takeOffer(*offer, notices);
    }
    notices.deliver();
    return {};
}

void Camera::takeOffer(const Offer& offer, Notices& notices) {
    std::lock_guard lock(mutex_);
    formats.set(offer.formats, notices);
    changeFormat(offer.format, durationsFor(offer.format, durations()), notices);
}

Result<void> Camera::setActiveFormat(const CameraFormat& format) {
    Notices notices;
    {
        std::lock_guard lock(mutex_);
        if (!formats().contains(format)) return notOffered();
        changeFormat(format, durationsFor(format, durations()), notices);
    }
    notices.deliver();
    return {};
}

Result<void> Camera::setActiveFrameDurations(const FrameRateRange& durations) {
    Notices notices;
    {
        std::lock_guard lock(mutex_);
        if (!offers(activeFormat(), durations)) return notOffered();
        changeFormat(activeFormat(), durations, notices);
    }
    notices.deliver();
    return {};
}

void Camera::changeFormat(const CameraFormat& format, const FrameRateRange& durations, Notices& notices) {
    if (format == activeFormat() && durations == this->durations()) return;
    if (format != activeFormat()) activeFormat.set(format, notices);
    activeVideoMinFrameDuration.set(durations.minFrameDuration, notices);
    activeVideoMaxFrameDuration.set(durations.maxFrameDuration, notices);
    if (run_) run_->interrupt();
}

Result<void> Camera::setMode(CameraControl control, int mode) {
    if (!connected || !supportedModes(control).contains(mode)) return notOffered();
    auto& shown = modeProperty(control);
    const int before = shown;
    shown = mode;
    controls_.async([self = refOf(this), &shown, control, mode, before] {
        if (!self->applyMode(control, mode) && shown() == mode) shown = before;
    });
    return {};
}

Property<int>& Camera::modeProperty(CameraControl control) {
    Property<int>* const properties[] = {&exposureMode, &focusMode, &whiteBalanceMode, &torchMode};
    return *properties[int(control)];
}

int Camera::mode(CameraControl control) const {
    return const_cast<Camera*>(this)->modeProperty(control);
}

Token Camera::start(CaptureReceiver receiver) {
    return CaptureRun::start(QStringLiteral("Camera"), std::move(receiver),
                             [self = refOf(this)](CaptureRun& run) { return self->attempt(run); });
}

Result<void> Camera::attempt(CaptureRun& run) {
    if (!connected) return captureError(CaptureFault::Missing, QStringLiteral("The camera is unplugged."));
    std::unique_lock turn(turn_);
    std::unique_lock device(device_, std::try_to_lock);
    if (!device) return captureError(CaptureFault::Busy, QStringLiteral("The camera is running already."));
    std::unique_lock lock(mutex_);
    run_ = &run;
    const auto format = activeFormat();
    const auto duration = activeVideoMinFrameDuration();
    lock.unlock();
    turn.unlock();
    const auto forget = qScopeGuard([&] {
        std::lock_guard again(mutex_);
        run_ = nullptr;
    });
    return capture(run, format, duration);
}

QString Camera::description() const {
    return QStringLiteral("<%1: %2 %3>").arg(className(), identity.localizedName, identity.uniqueID);
}

} // namespace vela
