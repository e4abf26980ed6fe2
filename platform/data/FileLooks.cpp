#include "platform/data/FileLooks.h"

#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <QSet>
#include <climits>
#include <condition_variable>
#include <fcntl.h>
#include <fstream>
#include <mutex>
#include <poll.h>
#include <sys/statfs.h>
#include <unistd.h>
#include <vector>

namespace vela {

namespace {

constexpr Seconds livingPatience(1); // for a file on a volume that has just answered, but is busy

// A place where something is mounted that may stop answering. Lives as long as the process.
class FarVolume {
public:
    explicit FarVolume(const QString& mountPath) : mountPath_(mountPath), late_(QStringLiteral("lateFiles")) {}

    // Waits until the volume has answered. While an earlier question is open, its time counts, too.
    bool answers(Seconds patience) {
        std::unique_lock lock(mutex_);
        if (!askedAt_) ask();
        const uint64_t question = questions_;
        return came_.wait_until(lock, *askedAt_ + clockSpan(patience),
                                [&] { return questions_ != question || !askedAt_; });
    }

    // Runs these one after the other, as soon as the volume answers.
    void whenItAnswers(Block look) {
        std::unique_lock lock(mutex_);
        if (!askedAt_) ask();
        waiting_.push_back(std::move(look));
    }

private:
    // Under the mutex. The size of a volume is never taken from a cache, as what is known of its files may be.
    void ask() {
        askedAt_ = Clock::now();
        ++questions_;
        Queue(QStringLiteral("volume")).async([this] {
            struct statfs status;
            (void)::statfs(QFile::encodeName(mountPath_).constData(), &status);
            std::lock_guard lock(mutex_);
            if (const Seconds silence = Clock::now() - *askedAt_; silence > playingPatience)
                velaLog(LogGeneral, 1,
                        QStringLiteral("The volume %1 did not answer for %2 s.").arg(mountPath_).arg(silence.count()));
            askedAt_.reset();
            came_.notify_all();
            for (Block& look : waiting_) late_.async(std::move(look));
            waiting_.clear();
        });
    }

    const QString mountPath_;
    const Queue late_;
    std::mutex mutex_;
    std::condition_variable came_;
    std::optional<Clock::time_point> askedAt_; // none while no question is open
    uint64_t questions_ = 0;
    std::vector<Block> waiting_;
};

// A file system that lives in memory, where nothing can hang.
bool isInMemory(const QByteArray& kind) {
    constexpr const char* kinds[] = {"tmpfs", "proc", "sysfs", "devtmpfs", "devpts", "ramfs"};
    return std::ranges::any_of(kinds, [&](const char* one) { return kind == one; });
}

// The mounted volumes, longest path first. The system tells them without asking any, and when they have changed.
struct Mounts {
    QStringList paths{QStringLiteral("/")}; // may be missing in the table
    QSet<QString> inMemory;

    static Mounts now() {
        static auto& mutex = *new std::mutex;
        static auto& mounts = *new std::optional<Mounts>;
        static const int table = ::open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC);
        std::lock_guard lock(mutex);
        pollfd change{table, POLLPRI, 0};
        if (::poll(&change, 1, 0) != 0 || !mounts) mounts.emplace(read());
        return *mounts;
    }

private:
    static Mounts read() {
        Mounts mounts;
        std::ifstream table("/proc/self/mountinfo"); // not through Qt, which may ask for the mounts in turn
        for (std::string text; std::getline(table, text);) {
            const QByteArray line = QByteArray::fromStdString(text);
            QByteArray path = line.split(' ').value(4);
            for (const auto& [code, sign] :
                 {std::pair("\\040", " "), {"\\011", "\t"}, {"\\012", "\n"}, {"\\134", "\\"}})
                path.replace(code, sign);
            if (path.isEmpty()) continue;
            mounts.paths.append(QFile::decodeName(path));
            if (isInMemory(line.mid(line.indexOf(" - ") + 3).split(' ').first()))
                mounts.inMemory.insert(mounts.paths.last());
            else
                mounts.inMemory.remove(mounts.paths.last()); // the last one lies above those before
        }
        std::ranges::sort(mounts.paths, std::greater(), &QString::size);
        return mounts;
    }
};

QString mountPathOf(const QString& path, const QStringList& mounts) {
    const auto holds = [&](const QString& mount) {
        return path == mount || mount == u"/" || path.startsWith(mount + u'/');
    };
    return *std::ranges::find_if(mounts, holds);
}

// Read by hand, for Qt looks at the target as well. Empty for what is no link.
QString targetOfLink(const QString& path) {
    char target[PATH_MAX];
    const ssize_t length = ::readlink(QFile::encodeName(path).constData(), target, sizeof target);
    return length < 0 ? QString() : QFile::decodeName(QByteArray(target, length));
}

QString pathOfProgram() {
    return targetOfLink(QStringLiteral("/proc/self/exe"));
}

// Follows the links on the way for as long as they lie on near volumes, which is safe.
QString farMountPath(const QString& path) {
    const Mounts mounts = Mounts::now();
    static const QSet<QString> nearMounts = [&] {
        QSet<QString> near;
        for (const QString& own : {QStringLiteral("/"), QDir::homePath(), QDir::tempPath(), pathOfProgram()})
            near.insert(mountPathOf(own, mounts.paths));
        return near;
    }();
    QString reached = QStringLiteral("/");
    const QString whole = path.startsWith(u'/') ? path : QDir::currentPath() + u'/' + path;
    QStringList ahead = whole.split(u'/', Qt::SkipEmptyParts); // with each "..", for the system takes that way, too
    for (int links = 0; !ahead.isEmpty() && links < 40;) {     // as many as the kernel follows
        const QString next = QDir::cleanPath(reached + u'/' + ahead.takeFirst());
        const QString mount = mountPathOf(next, mounts.paths);
        if (!nearMounts.contains(mount) && !mounts.inMemory.contains(mount)) return mount;
        const QString link = targetOfLink(next);
        if (link.isEmpty()) {
            reached = next;
            continue;
        }
        ++links;
        if (link.startsWith(u'/')) reached = QStringLiteral("/");
        ahead = link.split(u'/', Qt::SkipEmptyParts) + ahead;
    }
    return {};
}

FarVolume* farVolumeOf(const QString& path) {
    const QString mount = farMountPath(path);
    if (mount.isEmpty()) return nullptr;
    static auto& mutex = *new std::mutex;
    static auto& volumes = *new QHash<QString, FarVolume*>;
    std::lock_guard lock(mutex);
    FarVolume*& volume = volumes[mount];
    if (!volume) volume = new FarVolume(mount);
    return volume;
}

} // namespace

FilePresence presenceOfFile(const QString& path, Seconds patience, const std::function<void(FilePresence)>& late) {
    const auto look = [path] {
        const QFileInfo file(path);
        const bool isThere = (file.isFile() || file.isDir()) && file.isReadable();
        return isThere ? FilePresence::There : FilePresence::Missing;
    };
    return lookAtFile(path, patience, look, late).value_or(FilePresence::Silent);
}

bool isFarFile(const QString& path) {
    return !farMountPath(path).isEmpty();
}

bool isSilentFile(const QString& path) {
    FarVolume* const volume = farVolumeOf(path);
    return volume && !volume->answers(briefPatience);
}

QStringList silentVolumesIn(const QString& folder) {
    const QString begin = folder.endsWith(u'/') ? folder : folder + u'/';
    QStringList names;
    for (const QString& mount : Mounts::now().paths) {
        const QString name = mount.startsWith(begin) ? mount.mid(begin.size()) : QString();
        if (!name.isEmpty() && !name.contains(u'/') && isSilentFile(mount)) names.append(name);
    }
    return names;
}

bool lookInTime(const QString& path, Seconds patience, const Block& look, const Block& late) {
    FarVolume* const volume = farVolumeOf(path);
    if (!volume) return look(), true;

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
    if (!volume->answers(patience)) {
        wait->isGivenUp = true;
        if (late) volume->whenItAnswers(ask);
        return false;
    }
    Queue(QStringLiteral("farFile")).async(ask);
    std::unique_lock lock(wait->mutex);
    wait->isGivenUp = !wait->came.wait_for(lock, std::max(patience, livingPatience), [&] { return wait->isOver; });
    return !wait->isGivenUp;
}

} // namespace vela
