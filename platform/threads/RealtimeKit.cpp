#include "platform/threads/RealtimeKit.h"

#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <QDBusConnection>
#include <QDBusMessage>

namespace vela {

void askForHighPriority(pid_t thread) {
    Queue::global().async([thread] {
        // Not MakeThreadRealtime: that has the whole process killed when one of its threads computes for 0.2 s.
        const QString service = "org.freedesktop.RealtimeKit1";
        auto request =
            QDBusMessage::createMethodCall(service, "/org/freedesktop/RealtimeKit1", service, "MakeThreadHighPriority");
        request << quint64(thread) << -11;
        const QDBusMessage answer = QDBusConnection::systemBus().call(request);
        if (answer.type() == QDBusMessage::ErrorMessage)
            velaLog(LogMiscellaneous, 2,
                    QStringLiteral("No higher priority for a thread: %1").arg(answer.errorMessage()));
    });
}

} // namespace vela
