#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

// The client of Singular.live accounts. The service has no token endpoint that we know of, so nothing is ever sent.
class NMSingularLiveNetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    // Logs that the request could not be prepared.
    void requestAccessTokenWith(const QString& code, bool inLoginProcess);
};

} // namespace vela
