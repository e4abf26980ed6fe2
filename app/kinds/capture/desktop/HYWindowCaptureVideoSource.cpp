#include "app/kinds/capture/desktop/HYWindowCaptureVideoSource.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/base/OnAirTrouble.h"
#include "platform/capture/ScreenCapturing.h"
#include "platform/capture/Screens.h"

namespace vela {

namespace {

const QString OwnerKey = QStringLiteral("application-name"), TitleKey = QStringLiteral("window-name");

const bool added = addSourceKind<HYWindowCaptureVideoSource>(
    "HYWindowCaptureVideoSource", "com.nemba.velaCast.sources.windowCaptureSource",
    SourceTemplateRecord{
        .className = "HYWindowCaptureSourceTemplate",
        .name = "Window Capture",
        .categoryKey = "Screen Source",
        .order = 20,
        .iconType = "HYImageWindowType",
        .helpText = "Lets you capture certain windows of other applications even if they are in the background.",
        .otherWords = "program slides presentation powerpoint pdf game zoom meeting",
        .helpTopic = "HYHTSourcesWindowCapture"});

Field cropField(const QString& edge) {
    return {.key = "crop" + edge,
            .apiKey = "crop-" + edge.toLower(),
            .name = "Crop " + edge,
            .description =
                QStringLiteral("Pixels to crop from the %1 edge of the captured window.").arg(edge.toLower()),
            .min = 0,
            .unit = "px",
            .undoName = "UndoActionWindowCaptureSourceCrop" + edge};
}

// Shares the pixels, which have four bytes each. Null for an empty area.
PixelBufferRef partOf(const PixelBufferRef& whole, const QRect& area) {
    if (area.isEmpty()) return nullptr;
    auto* first = const_cast<uint8_t*>(whole->row(area.y())) + area.x() * 4; // only read
    const auto part = PixelBuffer::wrap(area.size(), whole->format(),
                                        {{first, area.width(), area.height(), whole->bytesPerRow()}}, [whole] {});
    if (part) part->attachments = whole->attachments;
    return part;
}

} // namespace

const Fields HYWindowCaptureVideoSource::fields{
    cropField("Left"),
    cropField("Right"),
    cropField("Top"),
    cropField("Bottom"),
    {.key = "ownerName",
     .apiKey = OwnerKey,
     .name = "Application Name",
     .description = "Name of the application that owns the captured window.",
     .isReadOnly = true},
    {.key = "windowTitle",
     .apiKey = TitleKey,
     .name = "Window Name",
     .description = "Title of the captured window.",
     .isReadOnly = true},
    {.key = "window", .undoName = "UndoActionWindowCaptureSourceWindow"},
    {.key = "captureWindowAudio", .isUndoable = false}};

// A window that stands still sends no picture, so the last one is cropped anew.
void HYWindowCaptureVideoSource::setup() {
    Cropped::setup();
    for (const auto* edge : {&cropLeft, &cropRight, &cropTop, &cropBottom})
        cropObservers_.push_back(edge->observe(this, [this](qint64) {
            displayStreamQueue_.async([self = refOf(this)] {
                if (const auto last = self->uncroppedVideoFrame()) self->didCapture(last);
            });
        }));
    std::ranges::move(tellWhenMissedOnAir(*this, {"captureWindowAudio"},
                                          [this] {
                                              const bool isSilent =
                                                  captureWindowAudio() && Screens::shared()->picksInDialog();
                                              return isSilent ? QStringLiteral("This desktop doesn't tell a window's "
                                                                               "sound. Take that of a whole screen")
                                                              : QString();
                                          }),
                      std::back_inserter(cropObservers_));
}

QString HYWindowCaptureVideoSource::summaryLine() const {
    if (Screens::shared()->picksInDialog()) return summaryOfShared(QStringLiteral("Shared window"));
    return ownerName();
}

// ---- Capturing

WindowInfo HYWindowCaptureVideoSource::windowInfo() const {
    const QVariantMap later = laterWindow_;
    return WindowInfo::fromDictionary(later.isEmpty() ? window() : later);
}

void HYWindowCaptureVideoSource::windowDidChange() {
    laterWindow_ = QVariantMap();
    restartDisplayStream();
    restartSound();
    checkObstacle();
}

Token HYWindowCaptureVideoSource::capture(CaptureReceiver receiver) {
    const auto screens = Screens::shared();
    const QVariantMap chosen = window;
    if (chosen.isEmpty() && !screens->picksInDialog()) {
        didFail(windowMissing());
        return {};
    }
    // The last picture doesn't stay when another window is captured that sends none.
    const WindowInfo info = windowInfo();
    if (std::exchange(shownWindow_, info.number) != info.number) didCapture(nullptr);
    const auto foundAnew = [weak = weakOf(this), chosen](const WindowInfo& found) {
        const auto self = weak.lock();
        if (!self) return;
        self->shownWindow_ = found.number;
        Queue::main().async([=] {
            if (self->window() != chosen) return;
            self->laterWindow_ = found.toDictionary();
            if (self->heardProcess_ != found.ownerProcess) self->restartSound(); // it may play already
        });
    };
    return screens->captureWindow({info, choice(), foundAnew}, std::move(receiver));
}

QString HYWindowCaptureVideoSource::findObstacle() const {
    const WindowInfo wanted = windowInfo();
    if (window().isEmpty() && tallyState() == HYTallyStateProgram) return QStringLiteral("No window is chosen");
    if (!wanted.number || Screens::shared()->findWindow(wanted).value_or(WindowInfo()).isOnScreen()) return {};
    return QStringLiteral("“%1” is closed, minimised or on another workspace")
        .arg(wanted.title.isEmpty() ? wanted.ownerName : wanted.title);
}

void HYWindowCaptureVideoSource::didCapture(const VideoFrameRef& frame) {
    uncroppedVideoFrame_ = frame;
    setVideoFrameAndApplyFilter(frame && cropEdges() != CropEdges() ? cropped(frame) : frame);
}

VideoFrameRef HYWindowCaptureVideoSource::cropped(const VideoFrameRef& frame) {
    const PixelBufferRef whole = frame->imageBuffer(), part = partOf(whole, cropEdges().visibleArea(whole->size()));
    if (!std::exchange(isCroppedAway_, !part) && !part) report("Unable to create cropped pixel buffer");
    if (!part) return nullptr;
    const auto result = std::make_shared<NMCoreVideoFrame>(part);
    result->setPresentationTimestamp(frame->presentationTimestamp());
    result->setDuration(frame->duration());
    return result;
}

void HYWindowCaptureVideoSource::didFail(const Error& error) {
    Cropped::didFail(error);
    didCapture(nullptr);
}

// A stored process number may be another program's by now. Asked until `cleanup` at the latest.
std::function<int()> HYWindowCaptureVideoSource::soundProcess() const {
    return [this, screens = Screens::shared()] {
        return heardProcess_ = screens->findWindow(windowInfo()).value_or(WindowInfo()).ownerProcess;
    };
}

QVariantMap HYWindowCaptureVideoSource::getPerformanceData() const {
    QVariantMap data = Cropped::getPerformanceData();
    data.remove("FPSExpected");
    data.remove("DroppedFrames");
    return data;
}

// ---- Saving, remote control

void HYWindowCaptureVideoSource::setupAsNewSource() {
    nameFallback = QStringLiteral("Window Capture Source %1").arg(sourceNumber());
    setNumberedIcons(HYImageWindowType);
}

Result<void> HYWindowCaptureVideoSource::setupWithProperties(const QVariantMap& properties) {
    const auto result = Cropped::setupWithProperties(properties);
    if (result) setNumberedIcons(HYImageWindowType);
    return result;
}

QVariantMap HYWindowCaptureVideoSource::dictionaryRepresentation() const {
    QVariantMap dictionary = Cropped::dictionaryRepresentation();
    if (window().isEmpty()) dictionary.remove("window");
    return dictionary;
}

void HYWindowCaptureVideoSource::addSourceSpecificAPIData(QVariantMap& attributes) const {
    Cropped::addSourceSpecificAPIData(attributes);
    if (!ownerName().isEmpty() && !windowTitle().isEmpty()) return;
    attributes.remove(OwnerKey);
    attributes.remove(TitleKey);
}

Result<QVariantMap> HYWindowCaptureVideoSource::windowNamedIn(const QVariantMap& attributes) const {
    const auto owner = stringValue(attributes.value(OwnerKey)), title = stringValue(attributes.value(TitleKey));
    // Who sends back what was read means this very window, not another of the same name.
    if (!owner || !title || (*owner == ownerName() && *title == windowTitle())) return window();
    if (const auto found = Screens::shared()->findWindow({.ownerName = *owner, .title = *title}))
        return found->toDictionary();
    return Error::describing(QStringLiteral("com.nemba.velacast.capture"), 1,
                             QStringLiteral("There is no such window now: %1 – %2").arg(*owner, *title));
}

Result<void> HYWindowCaptureVideoSource::checkChoices(const QVariantMap& attributes) const {
    return windowNamedIn(attributes).error();
}

void HYWindowCaptureVideoSource::updateWithAPIData(const QVariantMap& attributes) {
    Cropped::updateWithAPIData(attributes);
    if (const auto named = windowNamedIn(attributes); named && *named != window()) window = *named;
}

} // namespace vela
