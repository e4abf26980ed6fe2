#pragma once

#include "platform/ui/Button.h"

namespace vela {

// Recalls a layer set; its dot is lit while the set is live.
class HYRecallButton : public Button {
    Q_OBJECT
public:
    using Button::Button;
    // The button's state, which screen readers tell.
    void setIndicatorOn(bool isOn) { setState(isOn); }
    bool indicatorOn() const { return state() == ControlState::On; }
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent*) override;
};

} // namespace vela
