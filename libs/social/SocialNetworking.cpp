#include "libs/social/SocialNetworking.h"

#include "libs/accounts/NMAccountConstants.h"
#include "libs/social/boxcast/NMBoxCastClient.h"
#include "libs/social/periscope/NMPeriscopeClient.h"
#include "libs/social/screen9/NMScreen9Client.h"

namespace vela {

void setupSocialNetworkingFramework() {
    NMBoxCastClient::configure(NMAccountConstants::BoxCast::baseUrl);
    NMPeriscopeClient::configure(NMAccountConstants::Periscope::baseUrl);
    NMScreen9Client::configure(NMAccountConstants::Screen9::baseUrl);
}

} // namespace vela
