#pragma once

#include "libs/accounts/testproviders/LocalProvider.h"

// The paths by which each service signs in and keeps tokens alive; a file for each, and a line in ProviderPaths.cpp.

namespace vela::testing {

void addPathsOf(NMWebServiceProvider provider, LocalProvider& server);

void addYouTubePaths(LocalProvider& server);
void addFacebookPaths(LocalProvider& server);
void addTwitchPaths(LocalProvider& server);
void addNembaConnectPaths(LocalProvider& server);
void addZoomPaths(LocalProvider& server);
void addVimeoPaths(LocalProvider& server);
void addBoxCastPaths(LocalProvider& server);
void addScreen9Paths(LocalProvider& server);
void addPeriscopePaths(LocalProvider& server);
void addInstagramPaths(LocalProvider& server);
void addTwitterPaths(LocalProvider& server);

// What Twitter's page shows.
inline const QString twitterPin = QStringLiteral("12+34/56");
inline const QString twitterDigits = QStringLiteral("0123456"); // will do as well, and can be typed
// Whether the signature is right, and made with an access token that has not expired.
bool isSignedByTwitterUser(const LocalProvider& server, const LocalProvider::Request& request);

} // namespace vela::testing
