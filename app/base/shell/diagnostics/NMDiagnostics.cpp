#include "app/base/shell/diagnostics/NMDiagnostics.h"

#include "app/base/shell/diagnostics/CrashReports.h"
#include "app/base/shell/diagnostics/HYDiagnosticsHelper.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <QDateTime>
#include <QDir>
#include <QUuid>

namespace vela {

namespace {

constexpr qsizetype runsToKeep = 20;
constexpr qint64 mostBytes = 8 << 20;  // of the records of one run
constexpr qsizetype mostWaiting = 500; // records while the user has not answered

QString newRunIdentifier() {
    return QDateTime::currentDateTime().toString(QStringLiteral("yyyyMMdd-HHmmss-")) +
           QUuid::createUuid().toString(QUuid::Id128).left(8);
}

// A record is a line of JSON, made on the caller's thread, since what it tells of may change afterwards.
QByteArray record(const char* kind, QVariantMap content) {
    content.insert(QStringLiteral("kind"), QLatin1String(kind));
    content.insert(QStringLiteral("date"), QDateTime::currentDateTimeUtc().toString(Qt::ISODateWithMs));
    const auto json = writeJson(HYDiagnosticsHelper::jsonSafeDictionary(content));
    if (!json) logMessage(json.error().localizedDescription());
    return json ? *json + '\n' : QByteArray();
}

} // namespace

// Only used on its queue, but for the constants.
struct NMDiagnostics::State {
    const QString folder, run = newRunIdentifier();
    const Queue queue{QStringLiteral("velaCast:Diagnostics"), Queue::Serial, Queue::Quality::Utility};

    enum { Undecided, Keeping, Refused } permission = Undecided;
    QList<QByteArray> waiting;
    QFile records;
    QVariantMap configuration;
    bool isConfigurationSaved = true;

    QString file(const char* name) const { return QStringLiteral("%1/%2/%3").arg(folder, run, QLatin1String(name)); }

    void decide(bool isGranted) {
        const auto before = std::exchange(permission, isGranted ? Keeping : Refused);
        const auto earlier = std::exchange(waiting, {});
        if (before == permission) return;
        if (!isGranted) {
            records.close();
            writeCrashReportsTo({});
            return;
        }
        const QDir runs(folder);
        const QStringList old = runs.entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name);
        for (qsizetype i = 0; i <= old.size() - runsToKeep; ++i) QDir(runs.filePath(old[i])).removeRecursively();

        runs.mkpath(QStringLiteral("."));
        records.setFileName(file("records.json"));
        if (!makePrivateFolder(runs.filePath(run)) || !records.open(QIODevice::WriteOnly | QIODevice::Append))
            return logMessage(QStringLiteral("No diagnostics, for want of access to %1").arg(folder));
        writeCrashReportsTo(file("crash.txt"));
        for (const QByteArray& line : earlier) add(line);
        saveConfiguration();
    }
    void add(const QByteArray& line) {
        if (permission == Undecided && waiting.size() < mostWaiting) waiting.append(line);
        if (!records.isOpen() || records.size() + line.size() > mostBytes) return;
        records.write(line);
        records.flush();
    }
    void saveConfiguration() {
        if (!records.isOpen() || std::exchange(isConfigurationSaved, true)) return;
        const auto json = writeJson(configuration, true);
        const auto written = json ? writeFileAtomically(file("configuration.json"), *json) : json.error();
        if (!written) logMessage(written.error().localizedDescription());
    }
};

NMDiagnostics& NMDiagnostics::shared() {
    static auto& diagnostics = *new NMDiagnostics(applicationSupportFolder() + QStringLiteral("/Diagnostics"));
    return diagnostics;
}

NMDiagnostics::NMDiagnostics(const QString& folder)
    : state_(new State{folder}),
      permissionToken_(
          UserDefaults::standard().observe(NMDiagnosticsPermission, New, [this](const Change&) { decide(); })) {
    if (UserDefaults::standard().isStored(NMDiagnosticsPermission)) decide();
}

NMDiagnostics::~NMDiagnostics() {
    flush();
}

QString NMDiagnostics::runIdentifier() const {
    return state_->run;
}

void NMDiagnostics::configurePermission(const std::function<std::optional<bool>()>& ask) {
    UserDefaults& defaults = UserDefaults::standard();
    if (defaults.isStored(NMDiagnosticsPermission)) return;
    if (!defaults.isStored(NMDiagnosticsHasLaunched)) return defaults.setValue(NMDiagnosticsHasLaunched, true);
    if (const auto answer = ask()) defaults.setValue(NMDiagnosticsPermission, *answer);
}

void NMDiagnostics::decide() {
    static std::mutex turn; // of two that decide at once, the later reader is the later on the queue
    std::lock_guard lock(turn);
    const bool isGranted = UserDefaults::standard().boolValue(NMDiagnosticsPermission);
    state_->queue.async([state = state_, isGranted] { state->decide(isGranted); });
}

void NMDiagnostics::add(const char* kind, const QVariantMap& content) {
    state_->queue.async([state = state_, line = record(kind, content)] { state->add(line); });
}

void NMDiagnostics::reportEventWithName(const QString& name, const QVariantMap& properties, int severity) {
    add("event", {{"name", name}, {"properties", properties}, {"severity", severity}});
}

void NMDiagnostics::log(const QString& message) {
    add("log", {{"message", message}});
}

void NMDiagnostics::reportError(const std::optional<Error>& error, const QVariantMap& additionalUserInfo) {
    if (error)
        add("error", {{"domain", error->domain()},
                      {"code", qlonglong(error->code())},
                      {"message", error->localizedDescription()},
                      {"info", additionalUserInfo}});
}

void NMDiagnostics::reportErrorWithMessage(const QString& message) {
    if (!message.isNull()) add("error", {{"message", message}});
}

void NMDiagnostics::reportException(const Exception& exception) {
    add("exception",
        {{"name", exception.name()}, {"reason", exception.reason()}, {"calls", exception.callStackSymbols()}});
}

void NMDiagnostics::recordBreadcrumb(const QString& text) {
    add("action", {{"message", text}});
}

void NMDiagnostics::setCustomMetadataWithString(const QString& text, const QString& key) {
    state_->queue.async([state = state_, text, key] {
        state->configuration.insert(key, text);
        if (std::exchange(state->isConfigurationSaved, false)) // not on every step of a slider
            state->queue.after(Seconds(1), [state] { state->saveConfiguration(); });
    });
}

void NMDiagnostics::setCustomValue(const QVariant& value, const QString& key) {
    const QString text = HYDiagnosticsHelper::getDescriptionForObjectValue(value);
    if (!text.isNull() && !key.isNull()) shared().setCustomMetadataWithString(text, key);
}

void NMDiagnostics::flush() {
    state_->queue.sync([this] { state_->saveConfiguration(); });
}

} // namespace vela
