#include "app/kinds/writers/files/FolderState.h"

#include "libs/foundation/Paths.h"
#include "platform/data/Files.h"
#include "platform/media/DiskError.h"

#include <QDir>
#include <QFileInfo>
#include <unistd.h>

namespace vela {

namespace {

constexpr Seconds betweenLooks(5);

// 0 when files can be begun in it.
int writeErrorOf(const QString& folder) {
    return access(QFile::encodeName(folder + '/').constData(), W_OK | X_OK) == 0 ? 0 : errno;
}

int64_t bytesAvailableIn(const QString& folder) {
    const auto volume = volumeOf(folder);
    return volume ? volume->availableBytes : -1;
}

} // namespace

Ref<FolderState> FolderState::of(const QString& folder) {
    static auto& mutex = *new std::mutex;
    static auto& all = *new QHash<QString, Weak<FolderState>>;
    const auto known = [&] { return std::lock_guard(mutex), all.value(folder).lock(); };
    if (auto state = known()) return state;
    auto made = make<FolderState>(folder); // looks at it, so without the lock
    std::lock_guard lock(mutex);
    if (auto other = all.value(folder).lock()) return other;
    all[folder] = made;
    return made;
}

void FolderState::setup() {
    const auto later = [weak = weakOf(this)](const Seen& seen) {
        if (const auto self = weak.lock()) self->take(seen);
    };
    const auto look = [folder = folder_] { return lookAt(folder); };
    if (const auto seen = lookAtFile(folder_, Seconds(0), look, later)) take(*seen);
    timer_ = Timer(Queue(QStringLiteral("folder")), betweenLooks, [folder = folder_, look, later] {
        const Seen seen = lookAtFile(folder, playingPatience, look).value_or(Seen());
        Queue::main().async([later, seen] { later(seen); });
    });
}

FolderState::Seen FolderState::lookAt(const QString& folder) {
    if (folder.isEmpty()) return {ENOENT, -1};
    return {writeErrorOf(folder), bytesAvailableIn(folder)};
}

void FolderState::take(const Seen& seen) {
    obstacle_ = seen.obstacle;
    bytesAvailable = seen.bytes;
}

void findFreePlace(const QString& path, bool makesFolder, Seconds patience,
                   const std::function<void(const Result<QString>&)>& then) {
    const auto look = [path, makesFolder]() -> Result<QString> {
        const QString folder = QFileInfo(path).path();
        if (makesFolder) QDir().mkpath(folder);
        if (const int error = writeErrorOf(folder)) return diskError(error, path);
        if (bytesAvailableIn(folder) == 0) return diskError(ENOSPC, path);
        return uniquePath(path, QStringLiteral(" "), 2);
    };
    askDisk(path, patience, look, [then, path](const std::optional<Result<QString>>& place) {
        then(place.value_or(diskError(ETIMEDOUT, path)));
    });
}

} // namespace vela
