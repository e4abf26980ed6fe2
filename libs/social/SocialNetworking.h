#pragma once

namespace vela {

// Points the shared BoxCast, Periscope and Screen9 clients at the table of hosts. Once, at launch.
void setupSocialNetworkingFramework();

} // namespace vela
