#pragma once

#include "testproviders/LocalProvider.h"

// The paths by which each service signs in and keeps tokens alive; a file for each, and a line in ProviderPaths.cpp.

namespace vela::testing {

void addPathsOf(NMWebServiceProvider provider, LocalProvider& server);

void addYouTubePaths(LocalProvider& server);
void addFacebookPaths(LocalProvider& server);

} // namespace vela::testing
