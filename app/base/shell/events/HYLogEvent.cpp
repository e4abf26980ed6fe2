#include "app/base/shell/events/HYLogEvent.h"

#include "platform/object/NotificationCenter.h"

#include <QLocale>

namespace vela {

HYLogEvent::HYLogEvent(const QString& message, const Ref<HYLogEventEmitter>& emitter, HYLogEventLevel level,
                       const QString& recoveryMessage, std::function<void()> acknowledgeAction)
    : date(QDateTime::currentDateTime()),
      message(message),
      level(level),
      recoveryMessage(recoveryMessage),
      acknowledgeAction(std::move(acknowledgeAction)),
      emitter_(emitter) {}

void HYLogEvent::setup() {
    NotificationCenter::shared().post(
        eventWasLoggedNotification, this,
        {{eventWasLoggedNotificationEmitterKey, QVariant::fromValue(std::exchange(emitter_, nullptr))}});
}

QString HYLogEvent::presentableString() const {
    std::lock_guard lock(mutex_);
    if (presentableString_.isNull())
        presentableString_ =
            QStringLiteral("%1 (%2)").arg(message, QLocale().toString(date, QStringLiteral("HH:mm:ss")));
    return presentableString_;
}

void HYLogEvent::setPresentableString(const QString& text) {
    std::lock_guard lock(mutex_);
    presentableString_ = text;
}

} // namespace vela
