#include "app/base/uikit/controls/HYTheme.h"

#include "app/base/uikit/controls/HYStyle.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/values/HYAudioMeterValues.h"

#include <QApplication>
#include <QPainter>
#include <QPainterPath>
#include <QWidget>
#include <cmath>

namespace vela {

namespace {

constexpr char themeProperty[] = "velaTheme";

QColor grey(double brightness, double alpha = 1) {
    return QColor::fromRgbF(brightness, brightness, brightness, alpha);
}
QColor rgb(int red, int green, int blue) {
    return QColor(red, green, blue);
}
QColor rgb(double red, double green, double blue) {
    return QColor::fromRgbF(red, green, blue);
}

// The colours of text and controls that the user has selected, and two greys of the platform.
const QColor selectedTextColor = Qt::white, selectedControlColor = QColor(63, 99, 139);
const QColor headerTextColor = Qt::white, darkGrey = grey(1 / 3.0);

// Colours keep 16 bits of each part, so what was 0.875 comes back a little less.
double brightnessOf(const QColor& color) {
    return std::round(color.valueF() * 1e4) / 1e4;
}

QColor withBrightness(const QColor& color, double brightness) {
    float hue, saturation, value, alpha;
    color.getHsvF(&hue, &saturation, &value, &alpha);
    return QColor::fromHsvF(std::max(0.f, hue), saturation, std::clamp(brightness, 0.0, 1.0), alpha);
}

QGradientStops levelGradient(const QColor& quiet) {
    HYAudioMeterValues loud;
    loud.filteredPeak.heard[0] = -24;
    const double x = HYAudioMeterValuesGetNormalizedLevel(loud, 0);
    return {{x, quiet}, {x, rgb(0.992, 0.755, 0.178)}, {1 - 0.25 * (1 - x), rgb(0.922, 0.204, 0.282)}};
}

} // namespace

HYTheme& HYTheme::sharedTheme() {
    static HYTheme theme;
    return theme;
}

HYTheme::HYTheme() {
    windowContentBackgroundColor = layerStackBackgroundColor = programViewBackgroundColor = rgb(31, 31, 31);
    windowFrameBackgroundColor = rgb(48, 48, 48);
    sourceRepositoryBackgroundColor = rgb(37, 37, 37);
    sourceRepositoryCellColor = previewViewBackgroundColor = rgb(61, 61, 61);
    sourceRepositoryCellColorSelected = rgb(80, 80, 80);
    sourceRepositoryCellColorDragging = sourceRepositoryCellColor;
    sourceRepositoryCellColorDragging.setAlphaF(0.8f);
    documentRecentsTableViewBackgroundColor = documentTemplateCollectionViewBackgroundColor = grey(28 / 255.0, 0.8);
    documentRecentsTableViewCellColorSelected = documentTemplateCollectionViewCellColorSelected = selectedControlColor;

    liveStateOffColor = rgb(127, 127, 127);
    liveStatePreviewColor = rgb(32, 187, 109);
    liveStateLiveStartUpColor = liveStateLiveShutdownColor = rgb(255, 164, 75);
    liveStateLiveColor = rgb(242, 53, 74);

    foregroundColor = rgb(238, 238, 238);
    backgroundColor = borderColor = rgb(107, 107, 107);
    shortCutRecorderBackgroundColor = rgb(71, 71, 71);
    shortCutRecorderRecordingColor = rgb(120, 71, 71);

    controlSwitchOnColor = rgb(0, 227, 135);
    controlSwitchOffColor = rgb(46, 46, 46);
    controlSwitchOuterShadow = {grey(0.106, 0.3), {0, 1}, 2};
    controlSwitchInnerShadow = {grey(0.3, 0.7), {0, 0.5}, 1};
    controlKnobColor = grey(0.8);
    controlKnobOuterShadow = {grey(0, 0.5), {0, 0}, 2};
    controlKnobInnerShadow = {grey(1, 0.95), {0.1, -1.1}, 1};

    disclosureGroupButtonColor = rgb(49, 49, 49);
    clearTextFieldButtonColor = grey(0.6);
    audioColor = rgb(0.149, 0.894, 0.522);
    audioLevelGradient = levelGradient(audioColor);
    translucentBackgroundColor = grey(0, 0.6);
    errorRed = rgb(253, 56, 78);

    secondaryTextColor = foregroundColor;
    secondaryTextColor.setAlphaF(0.75f);
    errorTextColor = rgb(255, 163, 172);
    wellColor = rgb(20, 20, 20);
    selectionColor = selectedControlColor;
    warningRowColor = rgb(74, 58, 38);
    errorRowColor = rgb(79, 42, 47);
}

QColor HYTheme::foregroundColorForState(bool highlighted, bool selected, bool disabled) const {
    if (selected) return selectedTextColor;
    if (disabled) return HYDisabledColor(foregroundColor);
    return highlighted ? HYHighlightedColor(foregroundColor) : foregroundColor;
}

QColor HYTheme::backgroundColorForState(bool highlighted, bool selected, bool disabled) const {
    if (selected) return selectedControlColor;
    if (disabled) return HYDisabledColor(backgroundColor);
    return highlighted ? HYHighlightedColor(backgroundColor) : backgroundColor;
}

QGradientStops HYTheme::backgroundGradientForState(bool highlighted, bool selected, bool disabled) const {
    return HYGradient(backgroundColorForState(highlighted, selected, disabled));
}

QColor HYTheme::borderColorForState(bool highlighted, bool, bool disabled) const {
    if (disabled) return HYDisabledColor(borderColor);
    return highlighted ? HYHighlightedColor(borderColor) : borderColor;
}

QColor HYTheme::colorForLiveState(int liveState) const {
    switch (liveState) {
    case 1:
        return liveStatePreviewColor;
    case 2:
        return liveStateLiveStartUpColor;
    case 3:
        return liveStateLiveColor;
    case 4:
        return liveStateLiveShutdownColor;
    default:
        return liveStateOffColor;
    }
}

QColor HYTheme::textColorForLiveState(int liveState) const {
    return liveState == 4 ? Qt::black : Qt::white;
}

QColor HYTheme::colorForSwitchState(int state) const {
    return state == 1 ? controlSwitchOnColor : controlSwitchOffColor;
}

QColor HYTheme::muteButtonForegroundColorForState(int, bool highlighted, bool selected, bool enabled) const {
    return foregroundColorForState(highlighted, selected, !enabled);
}

QColor HYTheme::muteButtonBackgroundColorForState(int state, bool highlighted, bool selected, bool enabled) const {
    return state == 1 && enabled ? muteColor() : backgroundColorForState(highlighted, selected, !enabled);
}

QColor HYTheme::soloButtonForegroundColorForState(int, bool highlighted, bool selected, bool enabled) const {
    return foregroundColorForState(highlighted, selected, !enabled);
}

QColor HYTheme::soloButtonBackgroundColorForState(int state, bool highlighted, bool selected, bool enabled) const {
    return state == 1 ? liveStateLiveColor : backgroundColorForState(highlighted, selected, !enabled);
}

QColor HYTheme::toggleButtonForegroundColorForState(int state, bool highlighted, bool selected, bool enabled) const {
    return state == 1 ? darkGrey : foregroundColorForState(highlighted, selected, !enabled);
}

QColor HYTheme::toggleButtonBackgroundColorForState(int state, bool highlighted, bool selected, bool enabled) const {
    return state == 1 ? grey(0.596) : backgroundColorForState(highlighted, selected, !enabled);
}

QColor HYTheme::chainButtonForegroundColorForState(int state) const {
    return state == 1 ? headerTextColor : darkGrey;
}

void HYTheme::drawDisclosureSymbolInRect(QPainter& painter, const QRectF& rect, bool highlighted, bool selected,
                                         bool disabled) const {
    const double e = selected ? 1.5 : -1.5; // the painter's y points down
    const QPointF middle = rect.center();
    QPainterPath path(middle + QPointF(-3, -e));
    path.lineTo(middle + QPointF(0, e));
    path.lineTo(middle + QPointF(3, -e));
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.strokePath(path, QPen(foregroundColorForState(highlighted, selected, disabled), 2));
    painter.restore();
}

void HYTheme::applyToApplication() const {
    QApplication::setStyle(new HYStyle);
    QApplication::setFont(themeFont(Font::Text));
    QPalette palette;
    palette.setColor(QPalette::Window, windowFrameBackgroundColor);
    palette.setColor(QPalette::Base, windowContentBackgroundColor);
    palette.setColor(QPalette::AlternateBase, sourceRepositoryBackgroundColor);
    palette.setColor(QPalette::Button, sourceRepositoryCellColorSelected);
    palette.setColor(QPalette::Mid, backgroundColor);
    palette.setColor(QPalette::Dark, wellColor);
    palette.setColor(QPalette::Highlight, selectedControlColor);
    palette.setColor(QPalette::HighlightedText, selectedTextColor);
    palette.setColor(QPalette::ToolTipBase, sourceRepositoryCellColor);
    palette.setColor(QPalette::PlaceholderText, rgb(140, 140, 140));
    palette.setColor(QPalette::Link, rgb(106, 166, 230));
    for (auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::ToolTipText}) {
        palette.setColor(role, foregroundColor);
        palette.setColor(QPalette::Disabled, role, rgb(140, 140, 140));
    }
    palette.setColor(QPalette::Disabled, QPalette::Highlight, backgroundColor);
    QApplication::setPalette(palette);
}

void setTheme(QWidget* view, HYTheme* theme) {
    view->setProperty(themeProperty, theme ? QVariant::fromValue<void*>(theme) : QVariant());
}

HYTheme* themeOf(const QWidget* view) {
    for (; view; view = view->parentWidget())
        if (auto* theme = static_cast<HYTheme*>(view->property(themeProperty).value<void*>())) return theme;
    return nullptr;
}

HYTheme& themeFor(const QWidget* view) {
    HYTheme* theme = themeOf(view);
    return theme ? *theme : HYTheme::sharedTheme();
}

QColor HYHighlightedColor(const QColor& color) {
    const double brightness = brightnessOf(color);
    return withBrightness(color, brightness < 0.875 ? brightness + 0.125 : brightness - 0.125);
}

QColor HYDisabledColor(const QColor& color) {
    const double brightness = brightnessOf(color);
    return withBrightness(color, brightness > 0.25 ? brightness - 0.25 : brightness + 0.25);
}

QGradientStops HYGradient(const QColor& color) {
    const double brightness = color.valueF();
    return {{0, withBrightness(color, brightness - 0.075)}, {1, withBrightness(color, brightness + 0.075)}};
}

QRectF rectForFrameWithShadow(const QRectF& frame, const ThemeShadow& shadow) {
    const double blur = shadow.blurRadius;
    return frame.adjusted(blur, blur, -blur, -blur).translated(shadow.offset);
}

} // namespace vela
