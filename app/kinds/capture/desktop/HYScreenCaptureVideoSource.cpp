#include "app/kinds/capture/desktop/HYScreenCaptureVideoSource.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/sources/SourceKind.h"
#include "platform/capture/Screens.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

const QString InputRectKey = QStringLiteral("HYScreenCaptureSourceInputRect"),
              DisplayNameKey = QStringLiteral("HYScreenCaptureSourceDisplayNameFallback");
constexpr double farthest = 1 << 16; // beyond any display

const bool added = addSourceKind<HYScreenCaptureVideoSource>(
    "HYScreenCaptureVideoSource", "com.nemba.velaCast.sources.screenCaptureSource",
    SourceTemplateRecord{.className = "HYScreenCaptureSourceTemplate",
                         .name = "Screen Capture",
                         .categoryKey = "Screen Source",
                         .order = 10,
                         .iconType = "HYImageScreenType",
                         .helpText = "Lets you capture the complete screen or portions of it.",
                         .helpTopic = "HYHTSourcesScreenCapture"});

} // namespace

const Fields HYScreenCaptureVideoSource::fields{
    {.key = "displayID",
     .storedKey = "HYScreenCaptureSourceCGDisplayID",
     .undoName = "UndoActionScreenCaptureSourceDisplayID"},
    {.key = "inputRect", .undoName = "UndoActionScreenCaptureSourceInputRect", .isStored = false},
    {.key = "includeMouseCursor",
     .storedKey = "HYScreenCaptureSourceIncludeMouseCursor",
     .undoName = "UndoActionScreenCaptureSourceIncludeMouseCursor"},
    {.key = "excludedAppsBundleIdentifier", .storedKey = "HYScreenCaptureSourceExcludedApps", .isUndoable = false},
    {.key = "captureSystemAudio", .isUndoable = false}};

QRectF HYScreenCaptureVideoSource::flipped(const QRectF& area, QSize display) {
    return {area.x(), display.height() - area.bottom(), area.width(), area.height()};
}

void HYScreenCaptureVideoSource::captureWholeDisplay(const DisplayInfo& display) {
    displayID = display.id;
    inputRect = QRectF({}, display.frame.size());
}

QString HYScreenCaptureVideoSource::displayName() const {
    return Screens::shared()->display(displayID).value_or(DisplayInfo()).name;
}

QSize HYScreenCaptureVideoSource::expectedVideoFrameSize() const {
    if (Screens::shared()->picksInDialog()) return DesktopSource::expectedVideoFrameSize();
    const QRectF area = inputRect;
    return {int(area.width()), int(area.height())};
}

QString HYScreenCaptureVideoSource::summaryLine() const {
    if (Screens::shared()->picksInDialog()) return summaryOfShared(QStringLiteral("Shared screen"));
    const QRectF area = inputRect;
    return displayName() +
           QString::asprintf("\nOrigin: %.0f×%.0f Size: %.0f×%.0f", area.x(), area.y(), area.width(), area.height());
}

Token HYScreenCaptureVideoSource::capture(CaptureReceiver receiver) {
    const auto screens = Screens::shared();
    DisplayRequest request{.display = displayID, .showsCursor = includeMouseCursor, .choice = identifier()};
    if (const auto display = screens->display(request.display)) displaySize_ = display->frame.size();
    if (const QRectF area = inputRect; displaySize_.isValid() && area != QRectF({}, displaySize_))
        request.area = flipped(area, displaySize_).toRect();
    return screens->captureDisplay(request, std::move(receiver));
}

// ---- Saving

void HYScreenCaptureVideoSource::setupAsNewSource() {
    nameFallback = QStringLiteral("Screen Source %1").arg(sourceNumber());
    setNumberedIcons(HYImageScreenType);
    restoreDisplay();
}

Result<void> HYScreenCaptureVideoSource::setupWithProperties(const QVariantMap& properties) {
    includeMouseCursor = false; // unless it is stored
    if (auto result = DesktopSource::setupWithProperties(properties); !result) return result;
    const QRectF stored = rectFromDictionary(properties.value(InputRectKey).toMap()).value_or(QRectF());
    const bool isSound = !stored.isEmpty() && QRectF(-farthest, -farthest, 2 * farthest, 2 * farthest).contains(stored);
    inputRect = isSound ? stored : QRectF();
    storedDisplayName_ = stringValue(properties.value(DisplayNameKey)).value_or(QString());
    restoreDisplay();
    setNumberedIcons(HYImageScreenType);
    return {};
}

// The display of that identifier, else of that name, else the main one. Where none is listed all stays as stored.
void HYScreenCaptureVideoSource::restoreDisplay() {
    const auto displays = Screens::shared()->displays();
    if (displays.isEmpty()) return;
    auto display = std::ranges::find(displays, displayID(), &DisplayInfo::id);
    if (display == displays.end()) display = std::ranges::find(displays, storedDisplayName_(), &DisplayInfo::name);
    if (display == displays.end()) display = displays.begin();
    storedDisplayName_ = QString();
    displayID = display->id;
    displaySize_ = display->frame.size(); // or a display that is away at the start would come back as a whole
    if (!inputRect().intersects(QRectF({}, display->frame.size()))) captureWholeDisplay(*display);
}

QVariantMap HYScreenCaptureVideoSource::dictionaryRepresentation() const {
    QVariantMap dictionary = DesktopSource::dictionaryRepresentation();
    const QString name = displayName();
    dictionary.insert({{InputRectKey, dictionaryFromRect(inputRect)},
                       {DisplayNameKey, name.isEmpty() ? storedDisplayName_() : name}});
    return dictionary;
}

} // namespace vela
