#include "libs/networking/NMOnlineDefaults.h"

#include "libs/foundation/BundleInformation.h"
#include "libs/networking/WebAddresses.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/net/HttpClient.h"
#include "platform/threads/Log.h"
#include "platform/ui/Desktop.h"

#include <QAction>
#include <QDir>
#include <QFileInfo>
#include <QLocale>

namespace vela {

namespace {

QVariantMap merge(QVariantMap existing, const QVariantMap& defaults) {
    for (auto [key, value] : defaults.asKeyValueRange()) existing[key] = value;
    return existing;
}

NMOnlineDefaults::Places placesOfApplication() {
    const QString name = bundleName(), file = name + ".xml";
    QUrl server = makersURL(NMOnlineDefaultsHostKey, "/" + file);
    if (!server.isEmpty()) server.setQuery("Version=" + bundleVersion());
    return {Bundle::main().resource(name, QStringLiteral("xml")), applicationSupportFolder() + "/" + file, server};
}

} // namespace

NMOnlineDefaults& NMOnlineDefaults::sharedOnlineDefaults() {
    static const auto defaults = [] {
        auto made = make<NMOnlineDefaults>(placesOfApplication());
        made->waitForDownload(Seconds(0.2));
        return made;
    }();
    defaults->reloadIfNeeded();
    return *defaults;
}

NMOnlineDefaults::NMOnlineDefaults(const Places& places)
    : places_(places), downloadQueue_(QStringLiteral("NMOnlineDefaults.download")) {
    if (!places_.builtInFile.isEmpty()) {
        auto builtIn = readDictionaryFile(places_.builtInFile);
        if (builtIn)
            defaults_ = *builtIn;
        else
            logMessage(QStringLiteral("Loading OnlineDefaults from app bundle failed!"));
    }
    if (auto local = readDictionaryFile(places_.localFile)) {
        isInLibrary_ = true;
        defaults_ = merge(defaults_, *local);
    }
    applicationDefaults_ = defaults_;
}

void NMOnlineDefaults::setup() {
    startDownload();
}

void NMOnlineDefaults::startDownload() {
    {
        std::lock_guard lock(mutex_);
        if (isOnline_ || std::exchange(isDownloading_, true)) return;
    }
    downloadQueue_.async([self = refOf(this)] { self->download(); });
}

void NMOnlineDefaults::reloadIfNeeded() {
    if (!isLoaded() || isOnline()) return;
    velaLog(LogGeneral, 4, QStringLiteral("Reload online defaults"));
    startDownload();
}

void NMOnlineDefaults::download() {
    velaLog(LogGeneral, 4, QStringLiteral("Download online defaults"));
    const QUrl& server = places_.server;
    if (server.isEmpty() || !isHostReachable(server) || !isNetworkConnectionUp(server)) return endDownload(false);
    sendRequest({.url = server, .timeout = Seconds(30), .ignoresCaches = true}, downloadQueue_,
                [self = refOf(this)](const Result<HttpAnswer>& answer) {
                    self->take(answer ? answer->body : QByteArray());
                    self->endDownload(true);
                });
}

void NMOnlineDefaults::endDownload(bool wasTried) {
    std::lock_guard lock(mutex_);
    isDownloading_ = false;
    isLoaded_ |= wasTried;
    downloadEnded_.notify_all();
}

void NMOnlineDefaults::waitForDownload(Seconds atMost) const {
    std::unique_lock lock(mutex_);
    downloadEnded_.wait_for(lock, atMost, [this] { return !isDownloading_; });
}

void NMOnlineDefaults::take(const QByteArray& data) {
    if (data.isEmpty()) return logMessage(QStringLiteral("Loading OnlineDefaults from server failed!"));
    auto list = readPropertyList(data);
    if (!list) {
        const QString reason = list.error().localizedDescription();
        return logMessage(QStringLiteral("Online Defaults file is not a plist-file (%1)").arg(reason));
    }
    auto dictionary = mapValue(list->root);
    if (!dictionary) return logMessage(QStringLiteral("Online Defaults XML not a NSDictionary plist-file"));
    QVariantMap merged;
    {
        std::lock_guard lock(mutex_);
        merged = defaults_ = merge(defaults_, *dictionary);
        isOnline_ = true;
    }
    replaceOnlineDefaultsInBundle(merged);
}

void NMOnlineDefaults::replaceOnlineDefaultsInBundle(const QVariantMap& defaults) const {
    const auto trace = [](const char* text) {
        velaLog(LogGeneral, 4, QStringLiteral("replaceOnlineDefaultsInBundle%1").arg(text));
    };
    trace(" - Online and loaded");
    const bool isChanged = defaults != applicationDefaults_;
    if (!isChanged && isInLibrary_) return;
    trace(" - Not equal");
    const QString folder = QFileInfo(places_.localFile).path();
    if (QFileInfo(folder).isFile()) QFile::remove(folder);
    QDir().mkpath(folder);
    auto written = writePropertyListFile(places_.localFile, defaults, PropertyListFormat::Xml);
    trace(written ? " - file writtern 1" : " - file writtern 0");
    if (!written) velaLog(LogGeneral, 1, written.error().localizedDescription());
    if (isChanged && !isInLibrary_) {
        logMessage(
            QStringLiteral("Online defaults differ from those in application bundle local. Please double check!"));
    }
}

QVariant NMOnlineDefaults::objectForKey(const QString& key, const QString& ofLocale) const {
    std::lock_guard lock(mutex_);
    for (const QVariant& entry : localeDefaults_) {
        const QVariantMap ofOne = entry.toMap();
        if (ofOne.value(NMLocaleNameKey) == ofLocale && ofOne.contains(key)) return ofOne.value(key);
    }
    return defaults_.value(key);
}

bool NMOnlineDefaults::boolForKey(const QString& key, const QString& ofLocale) const {
    return objectForKey(key, ofLocale).toBool();
}

QUrl NMOnlineDefaults::URLForKey(const QString& key, const QString& ofLocale) const {
    return QUrl(stringValue(objectForKey(key, ofLocale)).value_or(QString()));
}

QVariantList NMOnlineDefaults::arrayForKey(const QString& key, const QString& ofLocale) const {
    return listValue(objectForKey(key, ofLocale)).value_or(QVariantList());
}

QString NMOnlineDefaults::currentUserLocale() {
    return QLocale().name();
}

void NMOnlineDefaults::setLocaleDefaults(const QVariantList& localeDefaults) {
    std::lock_guard lock(mutex_);
    localeDefaults_ = localeDefaults;
}

void NMOnlineDefaults::openURLForKey(const QString& key) const {
    openURL(URLForKey(key));
}

QAction* NMOnlineDefaults::menuItemForURLKey(const QString& key, QObject* parent) const {
    if (URLForKey(key).isEmpty()) return nullptr;
    const Bundle* library = Bundle::withIdentifier(QStringLiteral("com.nemba.NMNetworking"));
    auto* item =
        new QAction(library ? library->localizedString(key, key, QStringLiteral("NMOnlineDefaults")) : key, parent);
    // The address may have changed by then.
    QObject::connect(item, &QAction::triggered, item, [self = refOf(this), key] { self->openURLForKey(key); });
    return item;
}

bool NMOnlineDefaults::isOnline() const {
    std::lock_guard lock(mutex_);
    return isOnline_;
}

bool NMOnlineDefaults::isLoaded() const {
    std::lock_guard lock(mutex_);
    return isLoaded_;
}

QString NMOnlineDefaults::connectedHost() const {
    return isOnline() ? places_.server.host() : QString();
}

} // namespace vela
