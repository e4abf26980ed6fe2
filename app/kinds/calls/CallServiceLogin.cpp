#include "app/kinds/calls/CallServiceLogin.h"

#include "platform/data/UserDefaults.h"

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
        if (isKnown_) queue_.async([=, secrets = secrets_, at = address()] { secrets->keep(passwordItem, at, text); });
    }));
    observations_.push_back(
        UserDefaults::standard().observe(this, CallServiceURLKey, New | Old, [this](const Change& change) {
            if (change.newValue != change.oldValue) read();
        }));
    read();
}

void CallServiceLogin::read() {
    isKnown_ = false;
    queue_.async([weak = weakOf(this), secrets = secrets_, at = address()] {
        Queue::main().async([=, found = secrets->read(passwordItem, at)] {
            const auto self = weak.lock();
            if (!self || self->address() != at) return;
            self->isKnown_ = true;
            self->password = found;
        });
    });
}

} // namespace vela
