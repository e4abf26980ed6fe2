#pragma once

#include "object/Result.h"

class QFile;

namespace vela {

// Turns a movie that was written in fragments into a plain one, which every program opens and searches at once: adds
// one index of all samples at the end and hides those of the fragments. The samples stay where they are, so it takes
// hardly any time or space. One write of 16 bytes makes the change: whenever the program ends or the disk is full, the
// file is whole, in fragments or as a plain movie.
Result<void> indexMovie(QFile& file);

} // namespace vela
