#pragma once

#include "app/base/uikit/values/HYLiveState.h"

#include <QStringList>

namespace vela {

// As remote control calls it.
inline QString liveStateText(HYLiveState state) {
    return QStringList{"off", "preview", "startup", "live", "shutdown"}.value(int(state));
}

} // namespace vela
