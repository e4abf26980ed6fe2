#pragma once

#include "app/base/uikit/controls/buttons/HYThemeButton.h"

#include <QTimer>

namespace vela {

// The narrow button with a chevron at the right edge of another, which opens what belongs to it.
class HYThemeAttachedDisclosureButton : public HYThemeButton {
    Q_OBJECT
public:
    explicit HYThemeAttachedDisclosureButton(const QString& action = {}, QWidget* parent = nullptr);

    void setSuperButton(HYThemeButton* button) { superButton_ = button; }
    // Flashes yellow until it is taken back.
    void setSeeksForAttention(bool seeks); // nobody calls it yet
    bool seeksForAttention() const { return blinkingTimer_.isActive(); }
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QPointer<HYThemeButton> superButton_;
    QTimer blinkingTimer_;
    bool flashesNow_ = false;
};

} // namespace vela
