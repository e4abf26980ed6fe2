#pragma once

#include <QColor>
#include <QGradient>
#include <QPointF>
#include <QPointer>
#include <QRectF>

class QPainter;
class QWidget;

namespace vela {

struct ThemeShadow {
    QColor color;
    QPointF offset; // y points up
    double blurRadius = 0;
};

// The colours, measures and shadows of all windows. Controls ask it for what fits their state and keep no colours of
// their own. Main thread, except for `sharedTheme`.
class HYTheme {
public:
    static HYTheme& sharedTheme();
    HYTheme();

    QColor windowContentBackgroundColor, windowFrameBackgroundColor;
    QColor sourceRepositoryBackgroundColor, sourceRepositoryCellColor, sourceRepositoryCellColorSelected,
        sourceRepositoryCellColorDragging;
    QColor layerStackBackgroundColor, previewViewBackgroundColor, programViewBackgroundColor;
    QColor liveStateOffColor, liveStatePreviewColor, liveStateLiveStartUpColor, liveStateLiveColor,
        liveStateLiveShutdownColor;
    QColor foregroundColor, backgroundColor, borderColor;
    double sourceRepositoryAnimationDuration = 0.3, collapseDuration = 0.1; // seconds
    double cornerRadius = 3, cellCornerRadius = 5;
    QColor documentRecentsTableViewCellColorSelected, documentRecentsTableViewBackgroundColor,
        documentTemplateCollectionViewCellColorSelected, documentTemplateCollectionViewBackgroundColor;
    QColor controlSwitchOnColor, controlSwitchOffColor, controlKnobColor;
    ThemeShadow controlSwitchOuterShadow, controlSwitchInnerShadow, controlKnobInnerShadow, controlKnobOuterShadow;
    QColor disclosureGroupButtonColor, clearTextFieldButtonColor;
    QColor audioColor;
    QGradientStops audioLevelGradient; // by the position on the meter
    QColor translucentBackgroundColor, shortCutRecorderBackgroundColor, shortCutRecorderRecordingColor, errorRed;
    QColor secondaryTextColor, errorTextColor;
    QColor wellColor; // also of lines between parts, and behind titles in a state's colour
    QColor selectionColor, warningRowColor, errorRowColor;
    QColor muteColor() const { return QColor::fromRgbF(0.333f, 0.6f, 0.961f); }

    // Selected wins over disabled, and disabled over highlighted.
    QColor foregroundColorForState(bool highlighted, bool selected, bool disabled) const;
    QColor backgroundColorForState(bool highlighted, bool selected, bool disabled) const;
    QGradientStops backgroundGradientForState(bool highlighted, bool selected, bool disabled) const;
    QColor borderColorForState(bool highlighted, bool selected, bool disabled) const; // nobody calls it yet
    // By HYLiveState; any other number is off.
    QColor colorForLiveState(int liveState) const;
    QColor textColorForLiveState(int liveState) const;
    // States are those of controls: 1 on, 0 off, -1 mixed.
    QColor colorForSwitchState(int state) const;
    QColor muteButtonForegroundColorForState(int state, bool highlighted, bool selected, bool enabled) const;
    QColor muteButtonBackgroundColorForState(int state, bool highlighted, bool selected, bool enabled) const;
    QColor soloButtonForegroundColorForState(int state, bool highlighted, bool selected, bool enabled) const;
    QColor soloButtonBackgroundColorForState(int state, bool highlighted, bool selected, bool enabled) const;
    QColor toggleButtonForegroundColorForState(int state, bool highlighted, bool selected, bool enabled) const;
    QColor toggleButtonBackgroundColorForState(int state, bool highlighted, bool selected, bool enabled) const;
    QColor chainButtonForegroundColorForState(int state) const;

    // The chevron: down when selected, which is open, else up.
    void drawDisclosureSymbolInRect(QPainter& painter, const QRectF& rect, bool highlighted, bool selected,
                                    bool disabled) const;

    // Dresses the whole application in dark: palette, and style of the toolkit's own controls.
    void applyToApplication() const;
};

// A theme of its own for a view and all within; none takes it off. `themeOf` looks up through the parents and answers
// null when nobody has one.
void setTheme(QWidget* view, HYTheme* theme);
HYTheme* themeOf(const QWidget* view);
// The view's theme, else the shared one.
HYTheme& themeFor(const QWidget* view);

QColor HYHighlightedColor(const QColor& color);
QColor HYDisabledColor(const QColor& color);
QGradientStops HYGradient(const QColor& color);

// The frame less the room that its shadow needs; y points up.
QRectF rectForFrameWithShadow(const QRectF& frame, const ThemeShadow& shadow);

} // namespace vela
