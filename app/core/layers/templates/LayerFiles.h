#pragma once

#include "platform/object/Result.h"

namespace vela {

class HYCompositionRepository;

// Completes what the composition lacks to be a layer, and installs it like any other template (TemplateImports.h).
Result<QString> installLayerFile(const QString& path, const QString& folder, const HYCompositionRepository& repository);

// Writes the composition, in its format, as a layer with an identifier of its own and version 1.
Result<void> exportLayerFile(const QString& path, const QString& destination);

} // namespace vela
