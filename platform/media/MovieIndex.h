#pragma once

#include "object/Result.h"

class QFile;

namespace vela {

// Turns a movie that was written in fragments into a plain one, which every program opens and searches at once: adds
// one index of all samples at the end and hides those of the fragments. The samples stay where they are, so it takes no
// time and no space. Until the last moment the file is whole as it was; after an error it still is.
Result<void> indexMovie(QFile& file);

} // namespace vela
