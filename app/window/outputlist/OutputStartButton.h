#pragma once

#include "app/base/uikit/values/HYLiveState.h"
#include "platform/ui/Button.h"

namespace vela {

// Starts and stops an output. Filled while that runs, and disabled while it is not ready.
class OutputStartButton : public Button {
public:
    explicit OutputStartButton(const QString& action);
    void setLiveState(HYLiveState state);

protected:
    void paintEvent(QPaintEvent*) override;

private:
    HYLiveState state_ = HYLiveState::Off;
};

} // namespace vela
