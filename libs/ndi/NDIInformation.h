#pragma once

#include <QString>

namespace vela {

// Whether there is an NDI runtime, and which.
struct NDIInformation {
    static bool NDIIsAvailable();
    // For the user; empty when it is available.
    static QString unavailableReason();

    // The runtime's version, null without a runtime. The short one is the last word of the other.
    static QString APIVersion();
    static QString APIShortVersion();
};

inline const QString NDIErrorDomain = QStringLiteral("com.nemba.NDI");
enum NDIErrorCode { NDIRuntimeRefused = -2, NDIBadArgument = -50 };

} // namespace vela
