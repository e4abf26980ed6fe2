#pragma once

#include "platform/object/Result.h"

namespace vela {

// Whether a disk has failed, which is back some day. Each kind of disk has a word of its own for that.
bool isDiskGone(const Error& reason);

// Where a recording is made.
struct RecordingFolders {
    QString present, usual;
    bool hasUsualRoom = false; // for some minutes
};
// In which of the two a recording goes on with a new file after a failure: where it was, when only the old file or the
// codec has failed, and in the usual one when a disk has failed, is full or is not mounted yet. None when a new file
// would fail like the old.
std::optional<QString> folderToGoOnIn(const RecordingFolders& folders, const Error& reason, double secondsRecorded);

} // namespace vela
