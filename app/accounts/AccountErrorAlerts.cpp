#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/notifications/AccountNotifications.h"
#include "libs/accounts/AccountErrors.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountManager.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"

#include <QMap>

// How the errors of accounts reach the user: those of one account as notifications of the desktop, others as alerts.

namespace vela {

namespace {

namespace Converter = NMAccountErrorEnumConverter;

// Not modal: it may come at any time, also on air. While the network is away all accounts fail again and again: one
// alert at a time tells so.
void showAlert(const QVariantMap& userInfo) {
    const auto reason = stringValue(userInfo.value(ErrorFailureReasonKey));
    const QString message = stringValue(userInfo.value(ErrorDescriptionKey)).value_or(QString());
    const QString recovery = stringValue(userInfo.value(ErrorRecoverySuggestionKey)).value_or(QString());
    const bool isOutage = userInfo.contains(AccountOutageKey);
    if (!reason && message.isEmpty()) return;
    // The texts on the screen, and whether they tell of an outage. Without it accounts that stay refused would be told
    // of by turns, at each check.
    static QMap<QString, bool> open;
    Alert alert(message, reason ? *reason + "\n\n" + recovery : QString());
    const QString texts = alert.messageText + '\n' + alert.informativeText;
    if (open.contains(texts) || (isOutage && open.values().contains(true))) return;
    open.insert(texts, isOutage);
    alert.style = Alert::Critical;
    alert.beginSheet(nullptr, [texts](int, bool) { open.remove(texts); });
}

const auto launch = Clock::now();

// Accounts are checked at launch, and the windows that open then would cover the alert.
void showAlertOverWindows(const QVariantMap& userInfo) {
    const Seconds rest = hasDisplay() ? Seconds(5) - Seconds(Clock::now() - launch) : Seconds(0);
    Queue::main().after(std::max(rest, Seconds(0)), [userInfo] { showAlert(userInfo); });
}

QString nameOf(const NMAccount& account) {
    const QString user = account.userName;
    return user.isEmpty() ? account.serviceName() : account.serviceName() + " - " + user;
}

void handleAccountErrors(const Notification& notification) {
    const QVariantMap& userInfo = notification.userInfo;
    if (userInfo.isEmpty()) return;
    NMAccountManager& manager = NMAccountManager::shared();
    const auto account = manager.accountFor(QUuid(userInfo.firstKey()));
    const int code = int(integerValue(userInfo.first()).value_or(0));
    const auto known = Converter::errorCodeToErrorDictionary(code);
    if (!account && !known) {
        if (manager.isErrorAllowed(userInfo)) showAlertOverWindows(userInfo);
        return;
    }
    const bool isSignedOutOfYouTube = // whose numbers the converter doesn't know
        account && account->serviceType() == NMWebServiceProvider::youtube && code == 201;
    const QString body = isSignedOutOfYouTube
                             ? networkRequestError(NMWebServiceProvider::youtube, code).localizedDescription()
                         : known ? known->value(Converter::localizedDescriptionKey).toString()
                                 : QString();
    const QString name = account ? nameOf(*account) : "An account";
    const QUrl image = account ? account->serviceImageURL() : QUrl();
    const bool isBoxCast = account && account->serviceType() == NMWebServiceProvider::boxCast;
    if (isBoxCast && Converter::checkBoxCastUserHasRTMPFeatureEnabledForErrorCode(code))
        postAccountNotificationWithId(code, name, "Additional setup needed.", body, image);
    if (isSignedOutOfYouTube || Converter::checkTokenHasExpiredFor(code))
        postAccountNotificationWithId(code, name, "Account token expired.", body, image);
}

const bool provided = LaunchSteps::provide("AccountErrors", [] {
    static Token observation;
    observation = NotificationCenter::shared().observe(NMAccountErrorNotification, handleAccountErrors);
});

} // namespace

} // namespace vela
