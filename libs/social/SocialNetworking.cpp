#include "social/SocialNetworking.h"

#include "accounts/NMAccountConstants.h"
#include "social/boxcast/NMBoxCastClient.h"
#include "social/periscope/NMPeriscopeClient.h"
#include "social/screen9/NMScreen9Client.h"

namespace vela {

void setupSocialNetworkingFramework() {
    NMBoxCastClient::configure(NMAccountConstants::BoxCast::baseUrl);
    NMPeriscopeClient::configure(NMAccountConstants::Periscope::baseUrl);
    NMScreen9Client::configure(NMAccountConstants::Screen9::baseUrl);
}

} // namespace vela
