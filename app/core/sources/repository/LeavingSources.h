#pragma once

#include "app/core/sources/HYSource.h"

namespace vela {

// Fades out the sound of sources that are about to leave the show, all together: the mixer would wait for each.
void fadeOutSources(const Show& show, const QList<Ref<HYSource>>& sources);

} // namespace vela
