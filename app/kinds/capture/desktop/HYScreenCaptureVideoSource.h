#pragma once

#include "app/kinds/capture/desktop/DesktopSource.h"

namespace vela {

struct DisplayInfo;

// A display or a rectangle of it, and on request all that the computer plays. No other display stands in for one that
// is away. Where the desktop's dialog picks, it is the whole of what was picked, and display and rectangle are only
// kept.
class HYScreenCaptureVideoSource : public DesktopSource {
    using Self = HYScreenCaptureVideoSource;

public:
    using DesktopSource::DesktopSource;
    static const Fields fields;

    Property<quint32> displayID{this, "displayID", 0, &Self::requestDidChange};
    // Pixels from the bottom left of a display of `displaySize`. When that changes, the area keeps its place below the
    // upper edge, and the whole display stays the whole.
    Property<QRectF> inputRect{this, "inputRect", {}, &Self::requestDidChange};
    Property<QSize> displaySize{this, "displaySize", {0, 0}, &Self::requestDidChange};
    Property<bool> includeMouseCursor{this, "includeMouseCursor", true, &Self::requestDidChange};
    Property<bool> captureSystemAudio{this, "captureSystemAudio", false, &Self::soundDidChange};
    // Whether our own windows are seen. Shows store it as a list of programs that are left out, in which others are
    // only kept. Where the desktop's dialog picks, they are seen whatever this says.
    Property<bool> includeVelaCast{this, "includeVelaCast", true, &Self::includeVelaCastDidChange};
    Property<QStringList> excludedAppsBundleIdentifier{this, "excludedAppsBundleIdentifier"};

    void captureWholeDisplay(const DisplayInfo& display);
    // As `inputRect` counts it.
    void captureArea(const DisplayInfo& display, const QRectF& area);
    bool capturesWholeDisplay() const { return inputRect() == QRectF({}, displaySize()); }
    // The captured display; none while it is away.
    std::optional<DisplayInfo> display() const;
    QString displayName() const;
    // Between `inputRect` and the same area from the display's top left, either way.
    static QRectF flipped(const QRectF& area, QSize display);

    QSize expectedVideoFrameSize() const override;
    QString summaryLine() const override;
    void setupAsNewSource() override;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;

protected:
    Token capture(CaptureReceiver receiver) override;
    QString findObstacle() const override;
    void obstacleDidGo() override;
    bool capturesSound() const override { return captureSystemAudio; }

private:
    void soundDidChange() { restartSound(); }
    void requestDidChange();
    void includeVelaCastDidChange();
    void restoreDisplay();

    Property<QString> displayName_{this, "displayName"}; // as last seen
};

} // namespace vela
