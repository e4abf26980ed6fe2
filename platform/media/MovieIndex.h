#pragma once

#include "media/DiskSync.h"
#include "object/Result.h"

class QFile;

namespace vela {

// Makes a movie that was written in fragments ready to become a plain one, which every program opens and searches at
// once: adds one index of all samples at the end. The patch puts it in force and hides those of the fragments. The
// samples stay where they are, so it takes hardly any time or space. Write the patch once the index is on the disk:
// whenever the program ends, the power fails or the disk is full, the file is whole, in fragments or as a plain movie.
Result<FilePatch> indexMovie(QFile& file);

} // namespace vela
