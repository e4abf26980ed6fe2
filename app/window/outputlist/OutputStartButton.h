#pragma once

#include "app/base/uikit/controls/buttons/HYThemeLiveStateButton.h"
#include "app/base/uikit/values/HYLiveState.h"

namespace vela {

// Starts and stops an output. Filled until that has ended, and disabled while it is not ready.
class OutputStartButton : public LiveSwitch {
public:
    explicit OutputStartButton(const QString& action);
    using LiveSwitch::setLiveState;
    void setLiveState(HYLiveState state);

protected:
    void paintEvent(QPaintEvent*) override;

private:
    HYLiveState state_ = HYLiveState::Off;
};

} // namespace vela
