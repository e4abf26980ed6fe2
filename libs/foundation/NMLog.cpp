#include "libs/foundation/NMLog.h"

#include "libs/foundation/BundleInformation.h"
#include "libs/foundation/NMLogSniffer.h"
#include "platform/data/Files.h"
#include "platform/data/UserDefaults.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <QSysInfo>
#include <climits>
#include <cstdio>
#include <fcntl.h>
#include <poll.h>
#include <pwd.h>
#include <sys/file.h>
#include <unistd.h>

namespace vela {

namespace {

constexpr int DomainCount = 128;
constexpr qint64 KeptBytes = 1 << 20, MostBytes = 32 << 20;
constexpr qint64 ContentBytes = 10240;
const QString DestinationKey = QStringLiteral("NMLogDestination");

std::atomic<int> sLogDestination{0};

// The open log. Nothing may be logged while its mutex is held: the pipe could be full, and who empties it needs it.
struct LogFile {
    std::mutex mutex;
    QString path;
    int file = -1;
    qint64 written = 0; // since the file was last shortened
};
LogFile& sPrivateLogfile() {
    static auto& log = *new LogFile;
    return log;
}

QByteArray tail(const QString& path, qint64 length) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return {};
    file.seek(std::max<qint64>(0, file.size() - length));
    return file.read(length);
}

// A second instance, which may only hand over a file to open, leaves the log alone: the first would go on writing to a
// file that has been replaced.
void trim(const QString& path) {
    if (QFileInfo(path).size() <= KeptBytes || NMLogIsInUse(path)) return;
    const QByteArray kept = tail(path, KeptBytes);
    if (kept.size() == KeptBytes) (void)writeFileAtomically(path, kept); // else it stays as long as it is
}

// Writes as much as the terminal takes: a slow one, or one that stands still, must not hold up the log and all who
// write to it.
void writeToTerminal(const NMLogSniffer& sniffer, const char* bytes, size_t length) {
    static std::atomic<bool> isStuck{false};
    while (length > 0) {
        pollfd writable{sniffer.origStdErrFD(), POLLOUT, 0};
        const int patience = isStuck || sniffer.isFallingBehind() ? 0 : 100; // milliseconds
        isStuck = poll(&writable, 1, patience) != 1 || writable.revents != POLLOUT;
        if (isStuck) return;
        const ssize_t written = write(writable.fd, bytes, std::min<size_t>(length, PIPE_BUF)); // there is room for it
        if (written <= 0) return;
        bytes += written;
        length -= size_t(written);
    }
}

void writeFully(int file, const char* bytes, size_t length) {
    while (length > 0) {
        const ssize_t written = write(file, bytes, length);
        if (written <= 0) return; // the disk is full
        bytes += written;
        length -= size_t(written);
    }
}

// In place, as others may have the file open, too. It may have been moved since.
void shorten(LogFile& log) {
    const QByteArray kept = tail(QStringLiteral("/proc/self/fd/%1").arg(log.file), KeptBytes);
    log.written = 0;
    if (kept.size() < KeptBytes) return; // it stays as long as it is
    if (ftruncate(log.file, 0) == 0) writeFully(log.file, kept.constData(), size_t(kept.size()));
}

QString userName() {
    const passwd* user = getpwuid(getuid());
    if (!user) return {};
    const QString fullName = QString::fromLocal8Bit(user->pw_gecos).section(',', 0, 0);
    return fullName.isEmpty() ? QString::fromLocal8Bit(user->pw_name) : fullName;
}

} // namespace

void NMLogSetDomainLevel(uint64_t domain, int64_t level) {
    if (domain < DomainCount) __atomic_store_n(&sDomainLevel[domain], level, __ATOMIC_RELAXED);
}

int64_t NMLogDomainLevel(uint64_t domain) {
    return domain < DomainCount ? __atomic_load_n(&sDomainLevel[domain], __ATOMIC_RELAXED) : 0;
}

void NMLogSetDefaultDestination() {
    NMLogRegisterUserDefaultsDestinations(NMLogToStandardError | NMLogToFile | NMLogToBreadcrumbs);
}

void NMLogRegisterUserDefaultsDestinations(int mask) {
    UserDefaults::standard().registerDefaults({{DestinationKey, mask}});
}

void NMLogSetDestination(int mask) {
    UserDefaults::standard().setValue(DestinationKey, mask);
}

int NMLogDestination() {
    return int(UserDefaults::standard().integerValue(DestinationKey));
}

bool NMLogOpen(const QString& path) {
    NMLogSetDefaultDestination();
    sLogDestination = NMLogDestination();
    NMLogSniffer::sharedLogSniffer().setCallback(NMLogSnifferCallback);
    if (!(sLogDestination & NMLogToFile)) return false;
    if (const QString open = NMLogPath(); !open.isEmpty()) {
        logMessage(QStringLiteral("ERROR: Trying to open logfile at %1 while we already have an open logfile at %2.")
                       .arg(path, open));
        return false;
    }
    const QString cleanPath = QDir::cleanPath(path);
    QDir().mkpath(QFileInfo(cleanPath).path());
    trim(cleanPath);
    const int file = open(QFile::encodeName(cleanPath), O_RDWR | O_APPEND | O_CREAT | O_CLOEXEC, 0666);
    if (file < 0) return false;
    flock(file, LOCK_SH | LOCK_NB);
    auto& log = sPrivateLogfile();
    std::lock_guard lock(log.mutex);
    log.path = cleanPath;
    log.file = file;
    log.written = 0;
    return true;
}

// Whoever logs to the file holds a shared lock on it. In a home folder on NFS only a file that may be read can have
// one, and only one that may be written can be tried for another's.
bool NMLogIsInUse(const QString& path) {
    const int file = open(QFile::encodeName(path), O_RDWR | O_CLOEXEC);
    if (file < 0) return false;
    const bool isFree = flock(file, LOCK_EX | LOCK_NB) == 0;
    close(file);
    return !isFree;
}

void NMLogClose() {
    auto& log = sPrivateLogfile();
    if (NMLogPath().isEmpty()) return;
    NMLogSniffer::sharedLogSniffer().drain();
    std::lock_guard lock(log.mutex);
    close(std::exchange(log.file, -1));
    log.path.clear();
}

QString NMLogPath() {
    auto& log = sPrivateLogfile();
    std::lock_guard lock(log.mutex);
    return log.path;
}

QString NMLogContent() {
    const QString path = NMLogPath();
    if (path.isEmpty()) return {};
    NMLogSniffer::sharedLogSniffer().drain();
    const QString text = QString::fromUtf8(tail(path, ContentBytes)); // the first character may be cut
    const int lineEnd = text.indexOf('\n');
    return lineEnd > 0 ? text.mid(lineEnd + 1) : text;
}

void NMLogSnifferCallback(const NMLogSniffer& sniffer, const char* bytes, size_t length) {
    const int destination = sLogDestination;
    if (destination & NMLogToFile) {
        auto& log = sPrivateLogfile();
        std::lock_guard lock(log.mutex);
        if (log.file >= 0) writeFully(log.file, bytes, length);
        log.written += qint64(length);
        if (log.file >= 0 && log.written > MostBytes) shorten(log);
    }
    if (destination & NMLogToStandardError) writeToTerminal(sniffer, bytes, length);
}

void NMLogSessionHeader(const QString& sessionName) {
    const auto orDash = [](const QString& text) { return text.isEmpty() ? QStringLiteral("-") : text; };
    const QString style = buildStyle();
    const QStringList lines{
        QStringLiteral("\n\n%1\n").arg(QString(99, '-')),
        QStringLiteral("New session: %1 %2\n")
            .arg(orDash(bundleName()), sessionName.isEmpty() ? QString() : QStringLiteral("(%1)").arg(sessionName)),
        QStringLiteral("Version: %1 (Rev. %2-F%3-%4)\n")
            .arg(orDash(shortVersionString()), orDash(bundleVersion()), orDash(bundleVersion(kNMFoundationIdentifier)),
                 style.isEmpty() ? QStringLiteral("*") : style.left(1)),
        QStringLiteral("System: %1 (Linux %2, %3, Qt %4)\n")
            .arg(QSysInfo::prettyProductName(), QSysInfo::kernelVersion(), QSysInfo::currentCpuArchitecture(),
                 qVersion()),
        QStringLiteral("Date: %1\n").arg(QDateTime::currentDateTimeUtc().toString(u"yyyy-MM-dd HH:mm:ss +0000")),
        QStringLiteral("User: %1\n\n").arg(userName()),
    };
    for (const QString& line : lines) fputs(line.toUtf8().constData(), stderr);
}

void NMLogError(int32_t code, const char* context, const char* file, int64_t line) {
    if (code == 0) return;
    const QString text = QStringLiteral("Error %1 in file %2, line %3")
                             .arg(code)
                             .arg(QFileInfo(QString::fromUtf8(file)).fileName())
                             .arg(line);
    logMessage(context ? QStringLiteral("%1: %2").arg(QString::fromUtf8(context), text) : text);
}

} // namespace vela
