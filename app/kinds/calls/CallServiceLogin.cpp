#include "app/kinds/calls/CallServiceLogin.h"

#include "platform/data/Secrets.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"

namespace vela {

static const QString passwordItem = QStringLiteral("callServicePassword");

const Ref<CallServiceLogin>& CallServiceLogin::shared() {
    static const auto& login = *new Ref(make<CallServiceLogin>());
    return login;
}

QString CallServiceLogin::address() const {
    return UserDefaults::standard().stringValue(CallServiceURLKey);
}

void CallServiceLogin::setup() {
    observations_.push_back(password.observe(this, [this](const QString& text) {
        if (isTaking_) return;
        isKnown_ = true; // what is typed while it is read counts
        obstacle = Error();
        store(text);
    }));
    observations_.push_back(
        UserDefaults::standard().observe(this, CallServiceURLKey, New | Old, [this](const Change& change) {
            if (change.newValue != change.oldValue) read();
        }));
    const auto readMissing = [this](Notification&) {
        if (obstacle()) read();
    };
    observations_.push_back(
        NotificationCenter::shared().observe(this, SecretsDidOpenNotification, nullptr, readMissing, Queue::main()));
    read();
}

void CallServiceLogin::read() {
    isKnown_ = false;
    queue_.async([weak = weakOf(this), at = address()] {
        Queue::main().async([=, found = Secrets::shared().get(passwordItem, at)] {
            const auto self = weak.lock();
            if (!self || self->isKnown_ || self->address() != at) return;
            const bool isMissing = found.error().is(SecretErrorDomain, SecretNotFound);
            self->obstacle = isMissing ? Error() : found.error();
            self->isTaking_ = true;
            self->password = QString::fromUtf8(found.valueOr(""));
            self->isTaking_ = false;
            self->isKnown_ = true;
        });
    });
}

void CallServiceLogin::store(const QString& text) {
    queue_.async([=, at = address()] {
        auto& secrets = Secrets::shared();
        const auto done =
            text.isEmpty() ? secrets.remove(passwordItem, at) : secrets.set(passwordItem, at, text.toUtf8());
        if (!done && !done.error().is(SecretErrorDomain, SecretNotFound))
            velaLog(LogGeneral, 1,
                    "The password of the call service can't be stored: " + done.error().localizedDescription());
    });
}

} // namespace vela
