#pragma once

namespace vela {

// Tells the user of what may harm a show: detailed logs, outdated plug-ins. Only the first call of the process checks.
void checkEnvironmentAndWarnUser();

void offerToEndSystemDebugMode();
void checkLogLevels();

} // namespace vela
