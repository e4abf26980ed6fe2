#include "app/kinds/calls/CallServiceLogin.h"

#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

static const QString passwordItem = QStringLiteral("callServicePassword");

// That there is no password is no obstacle.
static Error obstacleOf(const Error& error) {
    return error.is(SecretErrorDomain, SecretNotFound) ? Error() : error;
}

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
        isKnown_ = isTyped_ = true; // what is typed while it is read counts
        store(text);
    }));
    observations_.push_back(
        UserDefaults::standard().observe(this, CallServiceURLKey, New | Old, [this](const Change& change) {
            if (change.newValue != change.oldValue) read();
        }));
    const auto tryAgain = [this](Notification&) {
        if (obstacle()) isTyped_ ? store(password) : read();
    };
    observations_.push_back(
        NotificationCenter::shared().observe(this, SecretsDidOpenNotification, nullptr, tryAgain, Queue::main()));
    read();
}

void CallServiceLogin::read() {
    isKnown_ = isTyped_ = false;
    queue_.async([weak = weakOf(this), &secrets = secrets_, at = address()] {
        Queue::main().async([=, found = secrets.get(passwordItem, at)] {
            const auto self = weak.lock();
            if (!self || self->isKnown_ || self->address() != at) return;
            self->obstacle = obstacleOf(found.error());
            self->isTaking_ = true;
            self->password = QString::fromUtf8(found.valueOr(""));
            self->isTaking_ = false;
            self->isKnown_ = true;
        });
    });
}

void CallServiceLogin::store(const QString& text) {
    queue_.async([=, weak = weakOf(this), &secrets = secrets_, at = address()] {
        const auto done =
            text.isEmpty() ? secrets.remove(passwordItem, at) : secrets.set(passwordItem, at, text.toUtf8());
        Queue::main().async([=, failure = obstacleOf(done.error())] {
            if (const auto self = weak.lock(); self && self->address() == at) self->obstacle = failure;
        });
    });
}

} // namespace vela
