#pragma once

#include "platform/data/FileDescriptor.h"

#include <QVariantMap>

namespace vela {

// Shows that a working folder is in use for as long as this lives, and no longer than the process. So the folders that
// a crash has left, with their copies of whole films, can be told from those of shows that are open. One that belongs
// to the recovery copy of a show stays as long as that.
class WorkingFolderClaim {
public:
    explicit WorkingFolderClaim(const QString& folder);
    const QString& folder() const { return folder_; }
    // The folder then stays while there is something at that path.
    void keepFor(const QString& path);
    // Whether any process on this machine has it.
    static bool isClaimed(const QString& folder);

    // Those in which any of these files lie.
    static QStringList foldersOf(const QVariantMap& paths);
    // Removes the folders in `parent` that were claimed on this machine, and are not any more.
    static void removeAbandonedFolders(const QString& parent);

private:
    QString folder_;
    FileDescriptor lock_;
};

} // namespace vela
