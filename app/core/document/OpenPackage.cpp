#include "app/core/document/OpenPackage.h"

#include "app/core/document/RecoveryCopy.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/threads/HostClock.h"

#include <QDateTime>
#include <QDir>
#include <QScopeGuard>
#include <QUuid>
#include <climits>
#include <csignal>
#include <fcntl.h>
#include <thread>
#include <unistd.h>

namespace vela {

namespace {

constexpr Seconds LongestLeaving(3);

// Marks name the computer and the process, since others may work in the same package. One that is left by a show that
// has closed lists the media that it was the last to know of.
const QString openMark = QStringLiteral(".open@"), leftMark = QStringLiteral(".left@");

// Two computers may have one name.
QString thisComputer() {
    return QSysInfo::machineHostName() + '-' + QString::fromLatin1(QSysInfo::machineUniqueId());
}

QString newMark() {
    static std::atomic<int> count = 0;
    return openMark + QStringLiteral("%1@%2@%3").arg(thisComputer()).arg(::getpid()).arg(++count);
}

bool isAbandoned(const QString& mark) {
    const QStringList parts = mark.split('@');
    const pid_t process = parts.value(2).toInt();
    return parts.value(1) == thisComputer() && ::kill(process, 0) != 0 && errno == ESRCH;
}

// What a copy into the package is called until it is whole. Nobody writes to this one any more.
bool isAbandonedPart(const QFileInfo& file) {
    constexpr int longest = 3600; // seconds without a write
    return file.fileName().startsWith('.') && !QUuid(file.fileName().mid(1)).isNull() &&
           file.lastModified().secsTo(QDateTime::currentDateTime()) > longest;
}

std::atomic<int> leaving = 0;

} // namespace

OpenPackage::OpenPackage(const ShowPackage& package)
    : folder_(::open(QFile::encodeName(package.path()).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC)),
      mark_(newMark()),
      givenPath_(package.path()),
      lastPath_(path()) {
    mark();
}

// Without media there is nothing that others could take away.
void OpenPackage::mark() const {
    const QFileInfo media(mediaFolder());
    if (media.isDir() && !media.isSymLink()) QFile(mediaFolder() + '/' + mark_).open(QFile::WriteOnly);
}

QString OpenPackage::path() const {
    char path[PATH_MAX];
    const QByteArray link = "/proc/self/fd/" + QByteArray::number(int(folder_));
    const ssize_t length = folder_ < 0 ? -1 : ::readlink(link.constData(), path, sizeof path);
    const QString answer = length > 0 ? QFile::decodeName(QByteArray(path, length)) : QString();
    return answer.endsWith(QStringLiteral(" (deleted)")) ? QString() : answer;
}

bool OpenPackage::isAt(const QString& place) const {
    return place == givenPath_ && !lastPath_.isEmpty() && path() == lastPath_;
}

QString OpenPackage::movedTo() {
    const QString now = path();
    if (now.isEmpty() || now == lastPath_) return {};
    return givenPath_ = lastPath_ = now;
}

void OpenPackage::leave(std::shared_ptr<OpenPackage> package, const QSet<QString>& media,
                        const QByteArray& fingerprint) {
    ++leaving;
    Queue::global(Queue::Quality::Utility).async([package, media, fingerprint] {
        package->clearAway(media, fingerprint);
        --leaving;
    });
}

void OpenPackage::finishLeaving() {
    for (const auto end = Clock::now() + clockSpan(LongestLeaving); leaving > 0 && Clock::now() < end;)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

void OpenPackage::clearAway(const QSet<QString>& media, const QByteArray& fingerprint) const {
    const QDir folder(mediaFolder());
    if (path().isEmpty() || !folder.exists() || QFileInfo(folder.path()).isSymLink()) return;
    const auto takeMark = qScopeGuard([&] { QFile::remove(folder.filePath(mark_)); });
    if (!fingerprint.isEmpty() && ShowPackage(path()).fingerprint() != fingerprint) return;
    QStringList spare; // marks that are over, and parts of copies
    bool isOpenElsewhere = false;
    for (const QString& name : folder.entryList(QDir::Files | QDir::Hidden)) {
        if (name == mark_) continue;
        const bool isOpen = name.startsWith(openMark) && !isAbandoned(name);
        isOpenElsewhere |= isOpen;
        if (!isOpen &&
            (name.startsWith(openMark) || name.startsWith(leftMark) || isAbandonedPart(QFileInfo(folder, name))))
            spare += name;
    }
    QSet<QString> unneeded = media;
    for (const QString& mark : std::as_const(spare))
        if (mark.startsWith(leftMark))
            for (const QByteArray& name : readFile(folder.filePath(mark)).valueOr({}).split('\n'))
                if (isPlainFileName(QString::fromUtf8(name))) unneeded.insert(QString::fromUtf8(name));

    const auto stored = ShowPackage(path()).namedMedia(), kept = RecoveryCopy::namedMedia();
    if (!stored || !kept) return; // nobody knows who needs them
    unneeded -= *stored;
    unneeded -= *kept;
    const QStringList names(unneeded.begin(), unneeded.end());
    if (!isOpenElsewhere)
        for (const QString& name : names + spare) QFile::remove(folder.filePath(name));
    else if (!names.isEmpty()) // whoever closes it last takes them away
        (void)writeFileAtomically(folder.filePath(leftMark + mark_.mid(openMark.size())), names.join('\n').toUtf8());
}

} // namespace vela
