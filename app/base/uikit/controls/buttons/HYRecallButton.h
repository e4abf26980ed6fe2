#pragma once

#include "platform/ui/Button.h"

namespace vela {

// Recalls a layer set; its dot is lit while the set is live.
class HYRecallButton : public Button {
    Q_OBJECT
public:
    using Button::Button;
    void setIndicatorOn(bool isOn);
    bool indicatorOn() const { return indicatorOn_; }
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent*) override;

private:
    bool indicatorOn_ = false;
};

} // namespace vela
