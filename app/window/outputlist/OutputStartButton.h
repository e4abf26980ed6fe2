#pragma once

#include "app/base/uikit/controls/buttons/HYThemeLiveStateButton.h"

namespace vela {

// Starts and stops an output. Filled while that runs, and disabled while it is not ready.
class OutputStartButton : public LiveSwitch {
public:
    explicit OutputStartButton(const QString& action);
    void setLiveState(int state) override;

protected:
    void paintEvent(QPaintEvent*) override;
};

} // namespace vela
