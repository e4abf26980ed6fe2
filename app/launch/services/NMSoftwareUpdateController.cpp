#include "app/launch/services/NMSoftwareUpdateController.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/MenuEntries.h"
#include "libs/foundation/BundleInformation.h"
#include "libs/foundation/Versions.h"
#include "libs/networking/NMFeedParameterController.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "libs/networking/WebAddresses.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/Log.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"

#include <QDateTime>
#include <QUrlQuery>

namespace vela {

namespace {

const QString betaKey = QStringLiteral("SoftwareUpdateBetaVersion");
const QString lastCheckKey = QStringLiteral("SULastCheckTime");
constexpr qint64 day = 24 * 60 * 60;

const bool provided = LaunchSteps::provide("SoftwareUpdater", [] {
    if (hasMakersServers()) NMSoftwareUpdateController::shared().startSoftwareUpdater();
});
const bool added = addMenuEntry({.menu = "velaCast",
                                 .place = 11,
                                 .title = "Check for Updates…",
                                 .action = "checkForSoftwareUpdate:",
                                 .isOffered = hasMakersServers},
                                [](const ActionSender&) { NMSoftwareUpdateController::shared().checkForUpdates(); });

} // namespace

NMSoftwareUpdateController& NMSoftwareUpdateController::shared() {
    static const auto controller = make<NMSoftwareUpdateController>();
    return *controller;
}

bool NMSoftwareUpdateController::showBetaBuilds() {
    return UserDefaults::standard().boolValue(betaKey);
}

void NMSoftwareUpdateController::setShowBetaBuilds(bool show) {
    UserDefaults::standard().setValue(betaKey, show);
}

void NMSoftwareUpdateController::startSoftwareUpdater() {
    UserDefaults::standard().registerDefaults({{SoftwareUpdateAutomaticChecks, true}});
    const auto checkWhenDue = [this] {
        const UserDefaults& defaults = UserDefaults::standard();
        const qint64 age = QDateTime::currentSecsSinceEpoch() - defaults.integerValue(lastCheckKey);
        if (defaults.boolValue(SoftwareUpdateAutomaticChecks) && (age >= day || age < 0)) check(false);
    };
    timer_ = Timer(Queue::main(), Seconds(3600), checkWhenDue, Seconds(10), Seconds(60));
}

void NMSoftwareUpdateController::checkForUpdates() {
    check(true);
}

QUrl NMSoftwareUpdateController::feedAddress(const QUrl& feed, const QVariantList& parameters) {
    QUrlQuery query(feed);
    for (const QVariant& entry : parameters) {
        const QVariantMap parameter = entry.toMap();
        query.addQueryItem(parameter.value("key").toString(),
                           QUrl::toPercentEncoding(parameter.value("value").toString()));
    }
    QUrl address = feed;
    address.setQuery(query);
    return address;
}

void NMSoftwareUpdateController::check(bool isForUser) {
    isForUser_ |= isForUser; // who asks during the daily check wants its answer
    if (std::exchange(isChecking_, true)) return;
    const bool sendsProfile = UserDefaults::standard().boolValue(SoftwareUpdateSendsProfile);
    Queue::global().async([this, sendsProfile] { // the profile takes a while
        const auto feed = NMOnlineDefaults::sharedOnlineDefaults().URLForKey(showBetaBuilds() ? SUAppcastBetaFeedURLKey
                                                                                              : SUAppcastFeedURLKey);
        const QUrl address = feedAddress(feed, NMFeedParameterController::feedParameters(sendsProfile));
        sendRequest({.url = address, .timeout = Seconds(30), .sizeLimit = 1 << 20}, Queue::main(),
                    [this](const Result<HttpAnswer>& answer) {
                        isChecking_ = false;
                        using Update = Result<std::optional<SoftwareUpdate>>;
                        const auto update = answer ? updateIn(*answer, bundleVersion()) : Update(answer.error());
                        if (update) UserDefaults::standard().setValue(lastCheckKey, QDateTime::currentSecsSinceEpoch());
                        tell(update, std::exchange(isForUser_, false));
                    });
    });
}

Result<std::optional<SoftwareUpdate>> NMSoftwareUpdateController::updateIn(const HttpAnswer& answer,
                                                                           const QString& revision) {
    if (!answer.isSuccess())
        return Error::describing(UrlErrorDomain, UrlErrorBadServerResponse,
                                 QStringLiteral("The server answered with the status %1.").arg(answer.status));
    const auto root = readJson(answer.body);
    if (!root) return root.error();
    std::optional<SoftwareUpdate> newest;
    for (const QVariant& entry : root->toMap().value("versions").toList()) {
        const QVariantMap version = entry.toMap();
        const SoftwareUpdate offer{version["version"].toString(), version["revision"].toString(),
                                   QUrl(version["url"].toString())};
        const QString least = newest ? newest->revision : revision;
        if (!offer.revision.isEmpty() && compareVersion(offer.revision, least) == 1) newest = offer;
    }
    return newest;
}

void NMSoftwareUpdateController::tell(const Result<std::optional<SoftwareUpdate>>& update, bool isForUser) {
    const QString product = fullProductName();
    if (update && *update) {
        Alert alert(QStringLiteral("A new version of %1 is available.").arg(product),
                    QStringLiteral("%1 %2 can be downloaded from the web site. You have version %3.")
                        .arg(product, (*update)->version, shortVersionString()),
                    {"Download…", "Later"});
        alert.style = Alert::Informational;
        alert.cancelButton = 1;
        // The news may come during a show, so it must not get in the way of other windows.
        alert.beginSheet(nullptr, [page = (*update)->page](int response, bool) {
            if (response == Alert::FirstButton) openURL(page);
        });
        return;
    }
    if (!isForUser) {
        if (!update) velaLog(LogGeneral, 1, "No news of updates: " + update.error().localizedDescription());
        return;
    }
    Alert alert = update ? Alert(QStringLiteral("%1 is up to date.").arg(product), versionString())
                         : Alert("The server could not be asked for updates.", update.error().localizedDescription());
    alert.style = Alert::Informational;
    alert.beginSheet(nullptr, [](int, bool) {});
}

} // namespace vela
