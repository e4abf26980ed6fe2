#include "SteeredProgram.h"

#include "libs/social/SocialReading.h"
#include "platform/data/Json.h"
#include "platform/data/PropertyList.h"
#include "platform/net/HttpClient.h"
#include "platform/testing/VirtualDesktop.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QThread>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/prctl.h>

namespace vela::testing {

namespace {

QString nameOf(const QString& show) {
    return QFileInfo(show).completeBaseName();
}

} // namespace

// A search fails when any window goes meanwhile.
QString windowNamed(const QString& pattern) {
    QString found;
    for (const QDeadlineTimer patience(60'000); found.isEmpty() && !patience.hasExpired(); QThread::msleep(50)) {
        QProcess search;
        search.start("xdotool", {"search", "--limit", "1", "--onlyvisible", "--name", pattern});
        search.waitForFinished();
        found = QString::fromLatin1(search.readAllStandardOutput()).trimmed();
    }
    EXPECT_FALSE(found.isEmpty()) << "There is no window " << qPrintable(pattern);
    return found;
}

SteeredProgram::SteeredProgram(const QString& home, const QString& show, QVariantMap settings)
    : SteeredShow({}, nameOf(show)), home_(home) {
    settings.insert("HYHTTPServerEnabled", true);
    settings.insert("HYShowsMayReachEverything", true); // also pages of this machine
    settings.insert("NMDiagnosticsPermission", false);
    QDir(home).mkpath("config");
    QDir(home).mkpath("Videos");
    QFile::setPermissions(home, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    EXPECT_TRUE(writePropertyListFile(home + "/config/com.nemba.velaCast.plist", settings));
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("HOME", home);
    environment.insert("XDG_RUNTIME_DIR", home);
    environment.insert("XDG_CONFIG_HOME", home + "/config");
    process_.setProcessEnvironment(environment);
    process_.setProcessChannelMode(QProcess::MergedChannels);
    process_.setStandardOutputFile(home + "/log");
    process_.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGKILL); });
    process_.start(qEnvironmentVariable("VELA_REHEARSAL_PROGRAM", QCoreApplication::applicationDirPath() + "/velacast"),
                   {show});
    for (const QDeadlineTimer deadline(180'000); path_.isEmpty() && isRunning() && !deadline.hasExpired();) {
        process_.waitForFinished(100);
        path_ = pathsIn("/api/v1/documents").values().value(0);
    }
    EXPECT_FALSE(path_.isEmpty()) << "The show did not open.";
}

SteeredProgram::~SteeredProgram() {
    process_.kill();
    process_.waitForFinished();
}

SteeredShow SteeredProgram::open(const QString& show) {
    const QStringList before = pathsIn("/api/v1/documents").values();
    QProcess messenger;
    messenger.setProcessEnvironment(process_.processEnvironment());
    messenger.start(process_.program(), {show});
    EXPECT_TRUE(messenger.waitForFinished(60'000)) << "It runs twice.";
    QStringList added;
    for (const QDeadlineTimer deadline(180'000); added.isEmpty() && isRunning() && !deadline.hasExpired();) {
        process_.waitForFinished(100);
        added = pathsIn("/api/v1/documents").values();
        added.removeIf([&](const QString& path) { return before.contains(path); });
    }
    EXPECT_FALSE(added.isEmpty()) << "The other show did not open.";
    return {added.value(0), nameOf(show)};
}

SteeredShow::Answer SteeredShow::ask(const QString& path, const QByteArray& method, const QVariantMap& body) {
    HttpRequest request{.url = QUrl("http://127.0.0.1:8989" + (path.startsWith("/api") ? path : path_ + path)),
                        .method = method};
    if (method != "GET") request.body = writeJson(body).valueOr({});
    const auto answer = sendRequestAndWait(request);
    if (!answer) return {};
    const QVariant content = readJson(answer->body).valueOr({});
    return {answer->status, answer->isSuccess() ? memberAt(content, {"data"}) : content};
}

QMap<QString, QString> SteeredShow::pathsIn(const QString& collection) {
    QMap<QString, QString> paths;
    for (const QVariant& each : ask(collection).data.toList())
        paths.insert(textAt(each, {"id"}), textAt(each, {"links", "self"}));
    return paths;
}

QVariant SteeredShow::attribute(const QString& path, const char* name) {
    return memberAt(ask(path).data, {"attributes", name});
}

void SteeredShow::press(const QString& keys) {
    VirtualDesktop::act({"windowactivate", "--sync", windowNamed('^' + name_), "sleep", "0.1", "key", keys});
}

SteeredProgram::Holdings SteeredProgram::holdings() const {
    const QString process = QStringLiteral("/proc/%1/").arg(processId());
    Holdings holdings{
        .threads = int(QDir(process + "task").entryList(QDir::Dirs | QDir::NoDotAndDotDot).size()),
        .descriptors =
            int(QDir(process + "fd").entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot).size())};
    QFile file(process + "status");
    if (!file.open(QFile::ReadOnly)) return holdings;
    for (const QByteArray& line : file.readAll().split('\n'))
        if (line.startsWith("RssAnon:")) holdings.megabytes = line.mid(8).trimmed().split(' ')[0].toDouble() / 1024;
    return holdings;
}

QString SteeredProgram::quit() {
    if (!isRunning()) return "It was not running any more.";
    process_.terminate();
    if (!process_.waitForFinished(120'000)) return "It does not quit.";
    if (process_.exitStatus() == QProcess::CrashExit) return "It crashed.";
    return process_.exitCode() == 0 ? QString() : QStringLiteral("It ended with status %1.").arg(process_.exitCode());
}

QStringList SteeredProgram::logLines() const {
    QFile file(home_ + "/log");
    return file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readAll()).split('\n') : QStringList();
}

} // namespace vela::testing
