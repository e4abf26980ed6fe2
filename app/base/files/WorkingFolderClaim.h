#pragma once

#include "platform/data/FileDescriptor.h"

namespace vela {

// Shows that a working folder is in use for as long as this lives, and no longer than the process. So the folders that
// a crash has left, with their copies of whole films, can be told from those of shows that are open.
class WorkingFolderClaim {
public:
    explicit WorkingFolderClaim(const QString& folder);

    // Removes the folders in `parent` that were claimed on this machine, and are not any more.
    static void removeAbandonedFolders(const QString& parent);

private:
    FileDescriptor lock_;
};

} // namespace vela
