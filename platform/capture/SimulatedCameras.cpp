#include "platform/capture/SimulatedCameras.h"

#include "platform/capture/CaptureRun.h"
#include "platform/frames/PixelConversion.h"
#include "platform/object/Try.h"

#include <QScopeGuard>

namespace vela {

namespace {

QList<CameraFormat> usualFormats() {
    auto rate = [](int perSecond) { return FrameRateRange{{1, perSecond}, {1, perSecond}}; };
    return {{{640, 360}, CameraFormat::YUYV, 1, {rate(30), rate(15)}},
            {{1280, 720}, CameraFormat::YUYV, 1, {rate(10)}},
            {{1280, 720}, CameraFormat::MotionJPEG, 1, {rate(60), rate(30)}},
            {{320, 240}, CameraFormat::NV12, 1, {rate(30)}}};
}

PixelBufferRef plainPicture(const CameraFormat& format, QRgb color) {
    QImage image(format.dimensions, QImage::Format_RGB32);
    image.fill(color);
    const bool isPlanar = format.subtype == CameraFormat::NV12 || format.subtype == CameraFormat::I420;
    const auto picture = PixelBuffer::fromImage(image);
    if (format.subtype == CameraFormat::MotionJPEG) return picture;
    return convertedPixels(picture, isPlanar ? PixelFormat::NV12 : PixelFormat::UYVY);
}

} // namespace

SimulatedCamera::SimulatedCamera(Description description)
    : Camera(description.identity), description_(std::move(description)), color_(description_.color.rgb()) {
    if (description_.formats.isEmpty()) description_.formats = usualFormats();
}

void SimulatedCamera::setup() {
    if (identity.isForbidden) return setFault(CaptureFault::Forbidden);
    inputSources = description_.inputSources;
    activeInputSource = description_.inputSources.value(0);
    for (auto [control, modes] : description_.modes.asKeyValueRange())
        if (!modes.isEmpty()) modeProperty(control) = modes.last();
    Notices notices;
    takeOffer({description_.formats, description_.formats.first()}, notices);
}

Result<void> SimulatedCamera::state() const {
    const int fault = connected ? fault_.load() : int(CaptureFault::Missing);
    if (!fault || fault == int(CaptureFault::BrokenPicture)) return {};
    return captureError(CaptureFault(fault), QStringLiteral("The simulated camera has fault %1.").arg(fault));
}

Result<Camera::Offer> SimulatedCamera::selectInput(const QString&) {
    TRY(state());
    return Offer{description_.formats, description_.formats.first()};
}

Result<void> SimulatedCamera::applyMode(CameraControl, int) {
    return state();
}

Result<void> SimulatedCamera::capture(CaptureRun& run, const CameraFormat& format, MediaTime frameDuration) {
    const auto stop = qScopeGuard([this] { isRunning_ = false; });
    const MediaTime duration = frameDuration.isNumeric() ? frameDuration : MediaTime(1, 30);
    while (run.waitForTick(Seconds(duration.seconds()))) {
        TRY(state());
        isRunning_ = true;
        if (fault_)
            run.reportBrokenPicture();
        else
            run.deliver(plainPicture(format, color_), hostTime(), duration);
    }
    return {};
}

Ref<SimulatedCamera> SimulatedCameras::plugIn(SimulatedCamera::Description description) {
    auto camera = make<SimulatedCamera>(std::move(description));
    add(camera);
    return camera;
}

} // namespace vela
