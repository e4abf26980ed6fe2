#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/Openers.h"
#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "libs/accounts/protocols/AccountNotificationNames.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <QUrl>

// What the application passes on to the accounts.

namespace vela {

namespace {

// The user has signed in to a web service with the browser. The address holds a code, so the log doesn't get it whole.
void passOnSignIn(const QUrl& url) {
    const auto event =
        NotificationCenter::shared().post(NMAccountURLEventNotification, nullptr, {{"URL", url}, {"handled", false}});
    if (!event.userInfo.value("handled").toBool())
        velaLog(LogGeneral, 1, "Warning: URL not handled: " + url.toString(QUrl::RemoveQuery | QUrl::RemoveFragment));
}

const bool provided = [] {
    addURLOpener("nmaccounts", [](const QUrl& url) {
        openPreferencesWindowWithAccountsPane();
        Queue::main().async([url] { passOnSignIn(url); }); // to the views of that window
    });
    LaunchSteps::provide("AccountTokenTimer", [] {
        static Timer timer;
        timer = Timer(Queue::main(), Seconds(3600),
                      [] { NotificationCenter::shared().post(NMAccountTokenExpirationCheckNotification); });
    });
    return true;
}();

} // namespace

} // namespace vela
