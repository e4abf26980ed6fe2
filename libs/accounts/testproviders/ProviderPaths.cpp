#include "testproviders/ProviderPaths.h"

namespace vela::testing {

void addPathsOf(NMWebServiceProvider provider, LocalProvider& server) {
    using enum NMWebServiceProvider;
    switch (provider) {
    case youtube:
        return addYouTubePaths(server);
    case facebook:
        return addFacebookPaths(server);
    default:
        return;
    }
}

} // namespace vela::testing
