#pragma once

#include "app/kinds/capture/desktop/DesktopSource.h"

namespace vela {

struct DisplayInfo;

// A display or a rectangle of it, and on request all that the computer plays. Where the desktop's dialog picks, it is
// the whole of what was picked, and display and rectangle are only kept.
class HYScreenCaptureVideoSource : public DesktopSource {
    using Self = HYScreenCaptureVideoSource;

public:
    using DesktopSource::DesktopSource;
    static const Fields fields;

    Property<quint32> displayID{this, "displayID", 0, &Self::requestDidChange};
    // Pixels from the display's bottom left.
    Property<QRectF> inputRect{this, "inputRect", {}, &Self::requestDidChange};
    Property<bool> includeMouseCursor{this, "includeMouseCursor", true, &Self::requestDidChange};
    Property<bool> captureSystemAudio{this, "captureSystemAudio", false, &Self::soundDidChange};
    // Only kept: no desktop here leaves a program's windows out.
    Property<QStringList> excludedAppsBundleIdentifier{this, "excludedAppsBundleIdentifier"};

    void captureWholeDisplay(const DisplayInfo& display);
    // Between `inputRect` and the same area from the display's top left, either way.
    static QRectF flipped(const QRectF& area, QSize display);

    QSize expectedVideoFrameSize() const override;
    QString summaryLine() const override;
    void setupAsNewSource() override;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;

protected:
    Token capture(CaptureReceiver receiver) override;
    bool capturesSound() const override { return captureSystemAudio; }

private:
    void soundDidChange() { restartSound(); }
    void requestDidChange() { restartDisplayStream(); }
    void restoreDisplay();
    QString displayName() const;

    Property<QString> storedDisplayName_{this, "storedDisplayName"};
    QSize displaySize_; // as last seen; the queue's
};

} // namespace vela
