#include "app/base/shell/notifications/AccountNotifications.h"

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"

#include <QDBusConnection>
#include <QDBusInterface>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QFileInfo>
#include <QUrl>
#include <map>

namespace vela {

namespace {

constexpr char service[] = "org.freedesktop.Notifications", path[] = "/org/freedesktop/Notifications";
const QString showAction = QStringLiteral("ShowAccPrefPane");

constexpr Seconds gatheringTime(2);

struct Trouble {
    QString account, title, description;
    QString details() const { return account + ": " + description; } // the user may have several
    friend bool operator==(const Trouble&, const Trouble&) = default;
};

// Lives on the main thread, until the process ends.
class NotificationService : public QObject {
    Q_OBJECT
public:
    static NotificationService& shared() {
        static auto& shared = *new NotificationService;
        return shared;
    }

    void post(int code, const Trouble& trouble, const QUrl& image) {
        if (!QDBusConnection::sessionBus().isConnected()) return showInWindow(trouble); // no call would end
        auto message = QDBusMessage::createMethodCall(service, path, service, "Notify");
        QVariantMap hints{{"desktop-entry", "velacast"}, {"sound-name", "message"}};
        if (image.isLocalFile() && QFileInfo(image.toLocalFile()).isReadable())
            hints["image-path"] = image.toString(QUrl::FullyEncoded);
        message << "velaCast" << shown_[code] << "velacast" << trouble.title << trouble.details().toHtmlEscaped()
                << QStringList{showAction, "Show"} << hints << -1;
        auto* call = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(message), this);
        connect(call, &QDBusPendingCallWatcher::finished, this, [this, call, code, trouble] {
            const QDBusPendingReply<uint> reply = *call;
            if (reply.isError())
                showInWindow(trouble);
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
    // One window for all: at launch, several accounts can turn out to have expired. What comes while it is open follows
    // when it is closed. The same may be told every hour, and nobody may be there to close it.
    void showInWindow(const Trouble& trouble) {
        if (open_.contains(trouble) || waiting_.contains(trouble)) return;
        waiting_.append(trouble);
        if (waiting_.size() == 1) Queue::main().after(gatheringTime, [this] { showWaiting(); });
    }
    void showWaiting() {
        if (!open_.isEmpty() || waiting_.isEmpty()) return;
        open_ = std::exchange(waiting_, {});
        Alert alert(open_.first().title, open_.first().details(), {"Show", "OK"});
        if (open_.size() > 1) {
            QStringList lines;
            for (const Trouble& each : open_)
                lines.append(QStringLiteral("%1: %2 %3").arg(each.account, each.title, each.description).trimmed());
            alert.messageText = "Several accounts need your attention.";
            alert.informativeText = lines.join("\n\n");
        }
        alert.cancelButton = 1;
        alert.beginSheet(nullptr, [this](int response, bool) {
            open_.clear();
            if (response != Alert::FirstButton) return showWaiting();
            waiting_.clear(); // the preferences show them all
            selectPrefPane("HYPrefsAccounts");
        });
    }
    std::map<int, uint> shown_;     // the desktop's number of the notification, by error code
    QList<Trouble> open_, waiting_; // in the window, and for the next one
};

} // namespace

void postAccountNotificationWithId(int errorCode, const QString& account, const QString& title,
                                   const QString& description, const QUrl& imageURL) {
    Queue::main().after(Seconds(1), [=] {
        NotificationService::shared().post(errorCode, {account, title, description}, imageURL);
    });
}

} // namespace vela

#include "AccountNotifications.moc"
