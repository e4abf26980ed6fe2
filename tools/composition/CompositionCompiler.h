#pragma once

#include "platform/object/Result.h"

#include <QStringList>

namespace vela {

struct CompiledComposition {
    QVariantMap root;  // the dictionary of the file
    QStringList files; // what it was made from
};

// Turns an author's JSON (docs/compositions.md) into a composition. An error names file and line.
Result<CompiledComposition> compileComposition(const QString& path);

} // namespace vela
