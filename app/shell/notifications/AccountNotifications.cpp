#include "shell/notifications/AccountNotifications.h"

#include "shell/preferences/SS_PreferencePaneProtocol.h"
#include "threads/Queue.h"
#include "ui/Alert.h"

#include <QDBusConnection>
#include <QDBusInterface>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QFileInfo>
#include <QUrl>
#include <map>
#include <set>

namespace vela {

namespace {

constexpr char service[] = "org.freedesktop.Notifications", path[] = "/org/freedesktop/Notifications";
const QString showAction = QStringLiteral("ShowAccPrefPane");

// Lives on the main thread, until the process ends.
class NotificationService : public QObject {
    Q_OBJECT
public:
    static NotificationService& shared() {
        static auto& shared = *new NotificationService;
        return shared;
    }

    void post(int code, const QString& title, const QString& description, const QUrl& image) {
        if (!QDBusConnection::sessionBus().isConnected())
            return showAlert(code, title, description); // no call would end
        auto message = QDBusMessage::createMethodCall(service, path, service, "Notify");
        QVariantMap hints{{"desktop-entry", "velacast"}, {"sound-name", "message"}};
        if (image.isLocalFile() && QFileInfo(image.toLocalFile()).isReadable())
            hints["image-path"] = image.toString(QUrl::FullyEncoded);
        message << "velaCast" << shown_[code] << "velacast" << title << description.toHtmlEscaped()
                << QStringList{showAction, "Show"} << hints << -1;
        auto* call = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(message), this);
        connect(call, &QDBusPendingCallWatcher::finished, this, [this, call, code, title, description] {
            const QDBusPendingReply<uint> reply = *call;
            if (reply.isError())
                showAlert(code, title, description);
            else
                shown_[code] = reply.value();
            call->deleteLater();
        });
    }

private Q_SLOTS:
    void actionInvoked(uint id, const QString& action) {
        const bool isOurs = std::any_of(shown_.begin(), shown_.end(), [id](auto& entry) { return entry.second == id; });
        if (isOurs && action == showAction) selectPrefPane("HYPrefsAccounts");
    }

private:
    NotificationService() {
        QDBusConnection::sessionBus().connect(service, path, service, "ActionInvoked", this,
                                              SLOT(actionInvoked(uint, QString)));
    }
    // The same may be told every hour, and nobody may be there to close it.
    void showAlert(int code, const QString& title, const QString& description) {
        if (!openAlerts_.insert(code).second) return;
        Alert alert(title, description, {"Show", "OK"});
        alert.cancelButton = 1;
        alert.beginSheet(nullptr, [this, code](int response, bool) {
            openAlerts_.erase(code);
            if (response == Alert::FirstButton) selectPrefPane("HYPrefsAccounts");
        });
    }
    std::map<int, uint> shown_; // the desktop's number of the notification, by error code
    std::set<int> openAlerts_;  // by error code
};

} // namespace

void postAccountNotificationWithId(int errorCode, const QString& title, const QString& description,
                                   const QUrl& imageURL) {
    Queue::main().after(Seconds(1),
                        [=] { NotificationService::shared().post(errorCode, title, description, imageURL); });
}

} // namespace vela

#include "AccountNotifications.moc"
