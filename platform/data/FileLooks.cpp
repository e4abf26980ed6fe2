#include "platform/data/FileLooks.h"

#include "platform/data/RemovableVolumes.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/MainTurn.h"
#include "platform/threads/Waits.h"

#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <QSet>
#include <climits>
#include <condition_variable>
#include <fcntl.h>
#include <fstream>
#include <future>
#include <mutex>
#include <poll.h>
#include <sys/statfs.h>
#include <unistd.h>
#include <vector>

namespace vela {

namespace {

constexpr Seconds livingPatience(1); // for a file on a volume that has just answered, but is busy
constexpr Seconds freshness(0.05);   // for which an answer counts: whoever lists a folder asks for each of its files

// A place where something is mounted that may stop answering. Lives as long as the process.
class FarVolume {
public:
    explicit FarVolume(const QByteArray& mountPath) : mountPath_(mountPath), late_(QStringLiteral("lateFiles")) {}

    // Waits until the volume has answered. While an earlier question is open, its time counts, too.
    bool answers(Seconds patience) {
        std::unique_lock lock(mutex_);
        if (!askedAt_ && Clock::now() < answeredAt_ + clockSpan(freshness)) return true;
        if (!askedAt_) ask();
        const uint64_t question = questions_;
        return came_.wait_until(lock, *askedAt_ + clockSpan(patience),
                                [&] { return questions_ != question || !askedAt_; });
    }

    // For how long the open question has had no answer. Asks one if there is none.
    Seconds silence() {
        std::lock_guard lock(mutex_);
        if (!askedAt_) ask();
        return Clock::now() - *askedAt_;
    }

    // Runs these one after the other, as soon as the volume answers.
    void whenItAnswers(Block look) {
        std::unique_lock lock(mutex_);
        if (!askedAt_) ask();
        waiting_.push_back(std::move(look));
    }

    // To be told of a look that took longer than its caller could wait. It lasts for as long as `look` does.
    void noteLate(const std::shared_ptr<void>& look, Clock::time_point begin) {
        std::lock_guard lock(mutex_);
        if (!lateLook_.expired()) return;
        lateLook_ = look;
        lateSince_ = begin;
    }
    // Whether such a look hangs: the disk may be waking up, and tell its size from memory.
    bool isWakingUp() {
        std::lock_guard lock(mutex_);
        return !lateLook_.expired() && Clock::now() > lateSince_ + clockSpan(livingPatience);
    }

private:
    // Under the mutex. The size of a volume is never taken from a cache, as what is known of its files may be.
    void ask() {
        askedAt_ = Clock::now();
        ++questions_;
        Queue(QStringLiteral("volume")).async([this] {
            struct statfs status;
            (void)::statfs(mountPath_.constData(), &status);
            std::lock_guard lock(mutex_);
            if (const Seconds silence = Clock::now() - *askedAt_; silence > playingPatience)
                velaLog(LogGeneral, 1,
                        QStringLiteral("The volume %1 did not answer for %2 s.")
                            .arg(QFile::decodeName(mountPath_))
                            .arg(silence.count()));
            askedAt_.reset();
            answeredAt_ = Clock::now();
            came_.notify_all();
            for (Block& look : waiting_) late_.async(std::move(look));
            waiting_.clear();
        });
    }

    const QByteArray mountPath_;
    const Queue late_;
    std::mutex mutex_;
    std::condition_variable came_;
    std::optional<Clock::time_point> askedAt_; // none while no question is open
    Clock::time_point answeredAt_;             // the last one
    uint64_t questions_ = 0;
    std::vector<Block> waiting_;
    std::weak_ptr<void> lateLook_;
    Clock::time_point lateSince_;
};

// A file system that lives in memory, where nothing can hang.
bool isInMemory(const QByteArray& kind) {
    constexpr const char* kinds[] = {"tmpfs", "proc", "sysfs", "devtmpfs", "devpts", "ramfs"};
    return std::ranges::any_of(kinds, [&](const char* one) { return kind == one; });
}

// Read by hand, for Qt looks at the target as well. Empty for what is no link.
QByteArray targetOfLink(const QByteArray& path) {
    char target[PATH_MAX];
    const ssize_t length = ::readlink(path.constData(), target, sizeof target);
    return length < 0 ? QByteArray() : QByteArray(target, length);
}

QByteArray parentOf(const QByteArray& path) {
    return path.first(std::max<qsizetype>(path.lastIndexOf('/'), 0));
}

// The places where something is mounted but memory, which hangs only if what it is mounted in does. The system tells
// them without asking any, and when they have changed. Paths are as the system has them, and that of the root is empty.
class Mounts {
public:
    static std::shared_ptr<const Mounts> now() {
        static auto& mutex = *new std::mutex;
        static auto& mounts = *new std::shared_ptr<const Mounts>;
        static const int table = ::open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC);
        std::lock_guard lock(mutex);
        pollfd change{table, POLLPRI, 0};
        if (::poll(&change, 1, 0) != 0 || !mounts) mounts = std::make_shared<const Mounts>();
        return mounts;
    }

    Mounts() {
        std::ifstream table("/proc/self/mountinfo"); // not through Qt, which may ask for the mounts in turn
        for (std::string text; std::getline(table, text);) {
            const QByteArray line = QByteArray::fromStdString(text);
            QByteArray path = line.split(' ').value(4);
            for (const auto& [code, sign] :
                 {std::pair("\\040", " "), {"\\011", "\t"}, {"\\012", "\n"}, {"\\134", "\\"}})
                path.replace(code, sign);
            if (path.size() < 2) continue;
            const QByteArray kind = line.mid(line.indexOf(" - ") + 3).split(' ').first();
            all_.remove(path); // the last one lies above those before
            if (!isInMemory(kind)) all_[path] = {line.split(' ').first(), true, kind == "fuse.gvfsd-fuse"};
        }
        static const QSet<QByteArray> own = ownMounts(all_);
        for (const QByteArray& path : own)
            if (all_.contains(path)) all_[path].isFar = false;
        for (const auto& [path, mount] : all_.asKeyValueRange())
            if (mount.isFar) inFolder_.insert(parentOf(path), path);
    }

    // What the last part of the path begins: a volume that may hang (its path), one that answers (empty), or nothing.
    // GNOME shows all its shares in one mount, each of which may hang by itself.
    std::optional<QByteArray> volumeAt(const QByteArray& path) const {
        if (const auto mount = all_.find(path); mount != all_.end()) return mount->isFar ? path : QByteArray();
        return all_.value(parentOf(path)).holdsShares ? std::optional(path) : std::nullopt;
    }
    // Tells a volume from the one that was mounted there before, which may still hang.
    QByteArray numberOf(const QByteArray& volume) const {
        return all_.value(volume, all_.value(parentOf(volume))).number;
    }
    bool areIn(const QByteArray& folder) const { return inFolder_.contains(folder); }
    QByteArrayList far() const { return inFolder_.values(); }

private:
    struct Mount {
        QByteArray number;
        bool isFar = false, holdsShares = false;
    };

    // Those that the program itself lives on.
    static QSet<QByteArray> ownMounts(const QHash<QByteArray, Mount>& mounts) {
        QSet<QByteArray> own;
        for (QByteArray path : {QFile::encodeName(QDir::homePath()), QFile::encodeName(QDir::tempPath()),
                                targetOfLink("/proc/self/exe")}) {
            while (!path.isEmpty() && !mounts.contains(path)) path = parentOf(path);
            own.insert(path);
        }
        return own;
    }

    QHash<QByteArray, Mount> all_;
    QMultiHash<QByteArray, QByteArray> inFolder_; // those that may hang
};

FarVolume& farVolumeAt(const QByteArray& path) {
    static auto& mutex = *new std::mutex;
    static auto& volumes = *new QHash<QByteArray, FarVolume*>;
    const QByteArray number = Mounts::now()->numberOf(path);
    std::lock_guard lock(mutex);
    FarVolume*& volume = volumes[number + path];
    if (!volume) volume = new FarVolume(path);
    return *volume;
}

// Tests make the user's files in the temporary folder.
bool isUsersInTest(const QString& path) {
    static const bool isTest = qEnvironmentVariableIsSet("VELA_END_AT_BROKEN_PROMISE");
    return isTest && isMainThread() && path.startsWith(QDir::tempPath());
}

// Those that ask for it find these files on a disk that has to wake up: what may come later does.
bool comesLater(const QString& path) {
    static const bool isWanted = qEnvironmentVariableIsSet("VELA_TEST_LATE");
    return isWanted && isUsersInTest(path);
}

FarVolume* farVolumeOf(const QString& path) {
    const QByteArray mount = farMountPath(path);
    return mount.isEmpty() ? nullptr : &farVolumeAt(mount);
}

} // namespace

// Follows the links on the way for as long as they lie on near volumes, which is safe.
QByteArray farMountPath(const QString& path) {
    const SafeFileLook safe;
    const auto mounts = Mounts::now();
    QByteArray ahead = QFile::encodeName(path.startsWith(u'/') ? path : QDir::currentPath() + u'/' + path);
    QByteArray reached, far;                               // the deepest volume on the way
    for (int links = 0; !ahead.isEmpty() && links < 40;) { // as many as the kernel follows
        const qsizetype end = ahead.indexOf('/');
        const QByteArray name = ahead.first(end < 0 ? ahead.size() : end);
        ahead = end < 0 ? QByteArray() : ahead.sliced(end + 1);
        if (name.isEmpty() || name == ".") continue;
        if (name == "..") { // with each of them, for the system takes that way, too
            reached = parentOf(reached);
            continue;
        }
        const QByteArray next = reached + '/' + name;
        const auto volume = mounts->volumeAt(next);
        if (volume) far = *volume;
        const QByteArray link = volume || !far.isEmpty() ? QByteArray() : targetOfLink(next);
        if (link.isEmpty()) {
            reached = next;
            continue;
        }
        ++links;
        if (link.startsWith('/')) reached.clear();
        ahead = link + '/' + ahead;
    }
    return far;
}

FilePresence presenceOfFile(const QString& path, Seconds patience, const std::function<void(FilePresence)>& late,
                            std::source_location place) {
    const auto look = [path] {
        const QFileInfo file(path);
        const bool isThere = (file.isFile() || file.isDir()) && file.isReadable();
        return isThere ? FilePresence::There : FilePresence::Missing;
    };
    return lookAtFile(path, patience, look, late, place).value_or(FilePresence::Silent);
}

bool isFarFile(const QString& path) {
    return !farMountPath(path).isEmpty();
}

bool isSilentFile(const QString& path) {
    FarVolume* const volume = farVolumeOf(path);
    return volume && !volume->answers(briefPatience);
}

Seconds silenceOfFile(const QString& path) {
    FarVolume* const volume = farVolumeOf(path);
    return volume ? volume->silence() : Seconds(0);
}

bool endsInTime(const Queue& queue, Seconds patience, std::source_location place) {
    mayWait(patience, place);
    const auto ended = std::make_shared<std::promise<void>>();
    queue.async([ended] { ended->set_value(); });
    return ended->get_future().wait_for(patience) == std::future_status::ready;
}

bool holdsFarVolumes(const QString& folder) {
    return Mounts::now()->areIn(QFile::encodeName(folder.endsWith(u'/') ? folder.chopped(1) : folder));
}

QStringList removableVolumes() {
    QStringList paths;
    for (const QByteArray& mount : Mounts::now()->far())
        if (mount.startsWith("/media/") || mount.startsWith("/run/media/")) paths.append(QFile::decodeName(mount));
    paths.sort();
    return paths;
}

bool lookInTime(const QString& path, Seconds patience, const Block& look, const Block& late,
                std::source_location place) {
    FarVolume* const volume = farVolumeOf(path);
    // The main thread waits for a busy disk only when a late answer would be lost.
    const bool waitsForBusyDisk = patience > Seconds(0) && (!late || !isMainThread());
    const Seconds busyPatience = std::max(patience, livingPatience);
    if (volume || isUsersInTest(path))
        mayWait(2 * patience + (waitsForBusyDisk ? patience + busyPatience : Seconds(0)), place);
    if (!volume && late && patience < playingPatience && comesLater(path)) {
        Queue(QStringLiteral("lateFile")).async([look, late] {
            look();
            Queue::main().async(late);
        });
        return false;
    }
    if (!volume) {
        const SafeFileLook safe;
        return look(), true;
    }

    struct Wait {
        std::mutex mutex;
        std::condition_variable came;
        bool isOver = false, isGivenUp = false;
    };
    const auto wait = std::make_shared<Wait>();
    const auto ask = [wait, look, late] {
        look();
        std::lock_guard lock(wait->mutex);
        wait->isOver = true;
        wait->came.notify_all();
        if (wait->isGivenUp && late) Queue::main().async(late);
    };
    const Clock::time_point begin = Clock::now();
    const bool isWakingUp = isMainThread() && volume->isWakingUp(); // what is in memory comes at once all the same
    if (!volume->answers(patience)) {
        wait->isGivenUp = true;
        if (late) volume->whenItAnswers(ask);
        return false;
    }
    Queue(QStringLiteral("farFile")).async(ask);
    std::unique_lock lock(wait->mutex);
    const auto isOverWithin = [&](Seconds time) {
        return wait->came.wait_for(lock, time, [&] { return wait->isOver; });
    };
    const bool isInTime = isOverWithin(isWakingUp ? std::min(patience, briefPatience / 2) : patience) ||
                          (waitsForBusyDisk && !isWakingUp && volume->answers(patience) && isOverWithin(busyPatience));
    wait->isGivenUp = !isInTime;
    if (!isInTime) volume->noteLate(wait, begin);
    return isInTime;
}

} // namespace vela
