#pragma once

#include "platform/data/KeptSecrets.h"

namespace vela {

// Those of one streaming service, whose UUID is their owner.
struct StreamSecrets : KeptSecrets {
    static inline const QString password = QStringLiteral("streamServicesPassword");
    static inline const QString streamKey = QStringLiteral("streamServicesStreamKey");
    static inline const QString server = QStringLiteral("streamServicesServer"); // an address with a secret in it
};

} // namespace vela
