#pragma once

#include "platform/object/Object.h"

#include <QDateTime>

class QImage;

namespace vela {

// What tells the user about itself by log events, such as an output.
class HYLogEventEmitter {
public:
    virtual ~HYLogEventEmitter() = default;
    virtual QString typeDescription() const = 0;
    virtual QString name() const = 0;
    virtual QImage icon() const = 0; // null without one
};

enum class HYLogEventLevel { event, warning, error };

// Posted once for each event, on the thread that makes it: the event is the sender, and the user info holds its
// emitter.
inline const QString eventWasLoggedNotification = QStringLiteral("HYLogEventEventWasLogged");
inline const QString eventWasLoggedNotificationEmitterKey = QStringLiteral("emitter");

// An entry for the user about something that happened, which announces itself when it is made.
class HYLogEvent : public Object {
public:
    HYLogEvent(const QString& message, const Ref<HYLogEventEmitter>& emitter, HYLogEventLevel level,
               const QString& recoveryMessage = {}, std::function<void()> acknowledgeAction = {});

    const QDateTime date;
    const QString message;
    const HYLogEventLevel level;
    const QString recoveryMessage;                 // what the user can do; may be empty
    const std::function<void()> acknowledgeAction; // to be run when the user has taken note; may be empty

    // "Started (14:05:09)" unless somebody has set another text.
    QString presentableString() const;              // only tests call it
    void setPresentableString(const QString& text); // only tests call it

protected:
    void setup() override;

private:
    Ref<HYLogEventEmitter> emitter_; // only until the event is announced
    mutable std::mutex mutex_;
    mutable QString presentableString_;
};

} // namespace vela
