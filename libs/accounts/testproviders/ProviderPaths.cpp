#include "libs/accounts/testproviders/ProviderPaths.h"

namespace vela::testing {

void addPathsOf(NMWebServiceProvider provider, LocalProvider& server) {
    using enum NMWebServiceProvider;
    switch (provider) {
    case youtube:
        return addYouTubePaths(server);
    case facebook:
        return addFacebookPaths(server);
    case twitch:
        return addTwitchPaths(server);
    case nembaConnect:
        return addNembaConnectPaths(server);
    case zoom:
        return addZoomPaths(server);
    case vimeo:
        return addVimeoPaths(server);
    case boxCast:
        return addBoxCastPaths(server);
    case screen9:
        return addScreen9Paths(server);
    case periscope:
        return addPeriscopePaths(server);
    case instagram:
        return addInstagramPaths(server);
    case twitter:
        return addTwitterPaths(server);
    default:
        return;
    }
}

} // namespace vela::testing
