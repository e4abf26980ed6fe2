#pragma once

#include "platform/data/Bundle.h"

#include <vector>

namespace vela {

// Opens every patch plug-in of the application; before the first composition. False when one failed or there is none,
// which never stops the launch.
bool loadQCPlugInsFromBundle(const Bundle& application = Bundle::main());

// Warns the user of older copies, installed elsewhere, of the application's own plug-ins: they could take their place.
void checkQuartzComposerBundles();
// The older copies among the loaded bundles, each once.
std::vector<Bundle> outdatedQCPlugIns(const std::vector<Bundle>& loaded, const QString& applicationPath);

} // namespace vela
