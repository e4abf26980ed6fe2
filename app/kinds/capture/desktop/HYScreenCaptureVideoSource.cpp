#include "app/kinds/capture/desktop/HYScreenCaptureVideoSource.h"

#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/sources/SourceKind.h"
#include "platform/capture/Screens.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

const QString InputRectKey = QStringLiteral("HYScreenCaptureSourceInputRect"),
              DisplayNameKey = QStringLiteral("HYScreenCaptureSourceDisplayNameFallback"),
              DisplaySizeKey = QStringLiteral("HYScreenCaptureSourceDisplaySize");
constexpr double farthest = 1 << 16; // beyond any display

const bool added = addSourceKind<HYScreenCaptureVideoSource>(
    "HYScreenCaptureVideoSource", "com.nemba.velaCast.sources.screenCaptureSource",
    SourceTemplateRecord{
        .className = "HYScreenCaptureSourceTemplate",
        .name = "Screen Capture",
        .categoryKey = "Screen Source",
        .order = 10,
        .iconType = "HYImageScreenType",
        .helpText = "Lets you capture the complete screen or portions of it.",
        .otherWords =
            "screen share desktop display monitor slides presentation powerpoint computer laptop system audio sound",
        .helpTopic = "HYHTSourcesScreenCapture"});

} // namespace

const Fields HYScreenCaptureVideoSource::fields{
    {.key = "displayID",
     .storedKey = "HYScreenCaptureSourceCGDisplayID",
     .undoName = "UndoActionScreenCaptureSourceDisplayID"},
    {.key = "displayName", .undoName = "UndoActionScreenCaptureSourceDisplayID", .isStored = false},
    {.key = "inputRect", .undoName = "UndoActionScreenCaptureSourceInputRect", .isStored = false},
    {.key = "displaySize", .undoName = "UndoActionScreenCaptureSourceInputRect", .isStored = false},
    {.key = "includeMouseCursor",
     .storedKey = "HYScreenCaptureSourceIncludeMouseCursor",
     .undoName = "UndoActionScreenCaptureSourceIncludeMouseCursor"},
    {.key = "includeVelaCast", .undoName = "UndoActionScreenCaptureSourceIncludeVelaCast", .isStored = false},
    {.key = "excludedAppsBundleIdentifier", .storedKey = "HYScreenCaptureSourceExcludedApps", .isUndoable = false},
    {.key = "captureSystemAudio", .isUndoable = false}};

QRectF HYScreenCaptureVideoSource::flipped(const QRectF& area, QSize display) {
    return {area.x(), display.height() - area.bottom(), area.width(), area.height()};
}

void HYScreenCaptureVideoSource::captureWholeDisplay(const DisplayInfo& display) {
    captureArea(display, QRectF({}, display.frame.size()));
}

void HYScreenCaptureVideoSource::captureArea(const DisplayInfo& display, const QRectF& area) {
    displayID = display.id;
    displayName_ = display.name;
    displaySize = display.frame.size();
    inputRect = area;
}

void HYScreenCaptureVideoSource::requestDidChange() {
    restartDisplayStream();
    checkObstacle();
}

void HYScreenCaptureVideoSource::includeVelaCastDidChange() {
    const QString self = Bundle::main().identifier();
    QStringList excluded = excludedAppsBundleIdentifier;
    if (includeVelaCast())
        excluded.removeAll(self);
    else if (!excluded.contains(self))
        excluded.append(self);
    excludedAppsBundleIdentifier = excluded;
    const bool picksInDialog = Screens::shared()->picksInDialog();
    if (!picksInDialog) restartDisplayStream(); // else the desktop might ask again, in the middle of a show

    const auto include = [weak = weakOf(this)] {
        if (const auto source = weak.lock()) source->includeVelaCast = true;
    };
    const bool isSeen = !includeVelaCast() && picksInDialog;
    troubles->tell("own windows", {.text = isSeen ? "velaCast's windows can't be left out here" : "",
                                   .advice = "Under Wayland the desktop shares a screen with all that is on it.",
                                   .remedy = "Show Them",
                                   .mend = include});
}

std::optional<DisplayInfo> HYScreenCaptureVideoSource::display() const {
    const auto displays = Screens::shared()->displays();
    auto found = std::ranges::find(displays, displayID(), &DisplayInfo::id);
    if (found == displays.end()) found = std::ranges::find(displays, displayName_(), &DisplayInfo::name);
    return found == displays.end() ? std::nullopt : std::optional(*found);
}

QString HYScreenCaptureVideoSource::displayName() const {
    const auto present = display();
    return present ? present->name : displayName_();
}

QSize HYScreenCaptureVideoSource::expectedVideoFrameSize() const {
    const QSize latest = DesktopSource::expectedVideoFrameSize();
    if (Screens::shared()->picksInDialog() || (capturesWholeDisplay() && !latest.isEmpty())) return latest;
    const QRectF area = inputRect;
    return {int(area.width()), int(area.height())};
}

QString HYScreenCaptureVideoSource::summaryLine() const {
    if (Screens::shared()->picksInDialog()) return summaryOfShared(QStringLiteral("Shared screen"));
    const auto present = display();
    const QRectF area = present && capturesWholeDisplay() ? QRectF({}, present->frame.size()) : inputRect();
    return displayName() +
           QString::asprintf("\nOrigin: %.0f×%.0f Size: %.0f×%.0f", area.x(), area.y(), area.width(), area.height());
}

QString HYScreenCaptureVideoSource::findObstacle() const {
    const auto present = display();
    if (!present) return QStringLiteral("%1 is not connected").arg(displayName_());
    const QRectF area = flipped(inputRect, displaySize), room({}, present->frame.size());
    const bool isOutside = !capturesWholeDisplay() && !displaySize().isEmpty() && !area.intersects(room);
    return isOutside ? QStringLiteral("The area lies outside of %1").arg(present->name) : QString();
}

// A display that is unknown yet is not asked for: where an area of it lies is found out when it comes.
Token HYScreenCaptureVideoSource::capture(CaptureReceiver receiver) {
    const auto screens = Screens::shared();
    DisplayRequest request{.showsCursor = includeMouseCursor, .showsOwnWindows = includeVelaCast, .choice = choice()};
    if (!screens->picksInDialog() && !displaySize().isEmpty()) {
        request.display = displayID;
        if (!capturesWholeDisplay()) request.area = flipped(inputRect, displaySize).toRect();
    }
    return screens->captureDisplay(request, std::move(receiver));
}

// ---- Saving

void HYScreenCaptureVideoSource::obstacleDidGo() {
    const SourceUndoDisabled undoDisabled(*this);
    restoreDisplay();
}

void HYScreenCaptureVideoSource::setupAsNewSource() {
    nameFallback = QStringLiteral("Screen Source %1").arg(sourceNumber());
    setNumberedIcons(HYImageScreenType);
    restoreDisplay();
}

Result<void> HYScreenCaptureVideoSource::setupWithProperties(const QVariantMap& properties) {
    includeMouseCursor = false; // unless it is stored
    // Before the display is known: from then on it may be restored on another thread, by what there is.
    const QRectF stored = rectFromDictionary(properties.value(InputRectKey).toMap()).value_or(QRectF());
    const bool isSound = !stored.isEmpty() && QRectF(-farthest, -farthest, 2 * farthest, 2 * farthest).contains(stored);
    inputRect = isSound ? stored : QRectF();
    displaySize =
        sizeFromString(stringValue(properties.value(DisplaySizeKey)).value_or(QString())).value_or(QSizeF()).toSize();
    displayName_ = stringValue(properties.value(DisplayNameKey)).value_or(QString());
    if (auto result = DesktopSource::setupWithProperties(properties); !result) return result;
    includeVelaCast = !excludedAppsBundleIdentifier().contains(Bundle::main().identifier());
    restoreDisplay();
    setNumberedIcons(HYImageScreenType);
    return {};
}

// Finds the display by its identifier or its name. A source that names none, as in a new show, takes the main one.
void HYScreenCaptureVideoSource::restoreDisplay() {
    const bool isNew = !displayID() && displayName_().isEmpty();
    const auto displays = Screens::shared()->displays();
    const auto found = isNew && !displays.isEmpty() ? displays.first() : display();
    if (!found) return;
    // Older shows did not store the size. An area in the corner was the whole display if it is as large as one.
    const QSize size = inputRect().size().toSize();
    const bool isDisplay = size.isEmpty() || size.expandedTo(found->frame.size()) == size ||
                           std::ranges::any_of(displays, [&](auto& one) { return one.frame.size() == size; });
    const bool isWhole = displaySize().isEmpty() ? inputRect().topLeft().isNull() && isDisplay : capturesWholeDisplay();
    if (isWhole) return captureWholeDisplay(*found);
    displayID = found->id;
    displayName_ = found->name;
    if (displaySize().isEmpty()) displaySize = found->frame.size();
}

QVariantMap HYScreenCaptureVideoSource::dictionaryRepresentation() const {
    QVariantMap dictionary = DesktopSource::dictionaryRepresentation();
    dictionary.insert({{InputRectKey, dictionaryFromRect(inputRect)},
                       {DisplaySizeKey, stringFromSize(displaySize())},
                       {DisplayNameKey, displayName()}});
    return dictionary;
}

} // namespace vela
