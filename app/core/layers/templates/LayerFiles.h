#pragma once

#include "platform/object/Result.h"

namespace vela {

class HYCompositionRepository;

// Completes what the composition lacks to be a layer, writes it into the folder and answers its path there. It takes
// the place only of an earlier import of the same layer, whatever that file is called.
Result<QString> installLayerFile(const QString& path, const QString& folder, const HYCompositionRepository& repository);

// Writes the composition, in its format, as a layer with an identifier of its own and version 1.
Result<void> exportLayerFile(const QString& path, const QString& destination);

} // namespace vela
