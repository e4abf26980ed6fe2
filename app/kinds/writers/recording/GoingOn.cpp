#include "app/kinds/writers/recording/GoingOn.h"

#include "libs/mediawriters/MovieFileWriter.h"
#include "platform/media/Asset.h"

#include <cerrno>

namespace vela {

namespace {

constexpr double shortestRun = 5; // s, after which a codec that has failed is tried again with a new file

} // namespace

// The host of a share is down, and a file system that can't note its changes any more can only be read. So it is all
// that tells neither of room nor of a wrong place.
bool isDiskGone(const Error& reason) {
    constexpr int others[] = {ENOENT, ENOTDIR, EEXIST, EACCES, EPERM, ENOSPC, EDQUOT, EFBIG};
    return reason.domain() == PosixErrorDomain && std::ranges::find(others, reason.code()) == std::end(others);
}

std::optional<QString> folderToGoOnIn(const RecordingFolders& folders, const Error& reason, double secondsRecorded) {
    const bool isDiskFull = reason.is(PosixErrorDomain, ENOSPC) || reason.is(PosixErrorDomain, EDQUOT);
    // Where a disk is yet to be mounted there is no such folder, or one of the administrator's.
    const bool needsAnother = reason.domain() == PosixErrorDomain && !reason.is(PosixErrorDomain, EEXIST) &&
                              !reason.is(PosixErrorDomain, EFBIG);
    if (needsAnother && folders.present != folders.usual && (!isDiskFull || folders.hasUsualRoom)) return folders.usual;
    const bool isFileAlone = reason.is(WriterErrorDomain, MovieFileWriter::FileGone) ||
                             reason.is(PosixErrorDomain, EFBIG); // many sticks take no file of more than 4 GB
    const bool isMishap = reason.domain() == MediaErrorDomain && secondsRecorded > shortestRun;
    return isFileAlone || isMishap ? std::optional(folders.present) : std::nullopt;
}

} // namespace vela
