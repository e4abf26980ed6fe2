#pragma once

#include "platform/object/Result.h"

namespace vela {

// Why an output did not start or stop.
struct HYOutputDestinationError {
    enum Code {
        Unknown = -1,
        AlreadyActive = -2,
        NoURL = -3,
        FailedToCreateWriter = -4,
        DelegateAssertion = -5,
        NotActive = -6,
        Locked = -7,
        NotAvailable = -8,
        DeviceUnavailable = -9
    };
    static inline const QString domain = QStringLiteral("com.nemba.velacast.outputdestination");
    static Error errorWithCode(int code);
};

} // namespace vela
