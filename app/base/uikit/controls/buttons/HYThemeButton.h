#pragma once

#include "app/base/uikit/controls/buttons/HYButtonWithContextMenu.h"

#include <QPainterPath>

namespace vela {

class HYTheme;
class HYThemeAttachedDisclosureButton;

// The flat push button of all windows, and the mute, solo and other buttons of sound. A double click is one press.
class HYThemeButton : public HYButtonWithContextMenu {
    Q_OBJECT
public:
    enum AudioButton : unsigned { Plain = 0, Mute = 1, Solo = 2, Toggle = 3, Chain = 4, ActiveInactive = 5 };

    using HYButtonWithContextMenu::HYButtonWithContextMenu;

    void setAudioButton(unsigned kind);
    unsigned audioButton() const { return audioButton_; }
    // For ActiveInactive.
    QColor activeForegroundColor, activeBackgroundColor, inactiveForegroundColor, inactiveBackgroundColor;

    // Stands at the right edge and looks like a part of this button.
    void setDisclosureButton(HYThemeAttachedDisclosureButton* button); // only tests call it
    HYThemeAttachedDisclosureButton* disclosureButton() const;

protected:
    void paintEvent(QPaintEvent*) override;
    void changeEvent(QEvent*) override;
    void mousePressEvent(QMouseEvent*) override;
    void mouseReleaseEvent(QMouseEvent*) override;
    void mouseMoveEvent(QMouseEvent*) override;

    virtual QColor titleColor(const HYTheme& theme) const;
    virtual QColor imageColor(const HYTheme& theme) const;
    virtual QColor bezelColor(const HYTheme& theme) const;
    // One device pixel smaller than the button; square where another button follows.
    QPainterPath bezel(double radius) const;

private:
    void updateDisclosureButton();
    unsigned audioButton_ = Plain;
    quint64 pressedAt_ = 0; // by the clock of the events
    QPointer<QWidget> disclosureButton_;
};

// A round-cornered rectangle of which only the chosen sides are round.
QPainterPath roundedSides(const QRectF& rect, double radius, bool left, bool right);

} // namespace vela
