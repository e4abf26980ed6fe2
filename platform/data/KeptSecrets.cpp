#include "platform/data/KeptSecrets.h"

#include "platform/data/Secrets.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

namespace vela {

namespace {

const Queue& secretsQueue() {
    static const auto* queue = new Queue(QStringLiteral("KeptSecrets"));
    return *queue;
}

void logFailure(const char* verb, const QString& item, const Error& error) {
    if (!error || error.is(SecretErrorDomain, SecretNotFound)) return;
    logMessage(QStringLiteral("Cannot %1 %2: %3").arg(verb, item, error.localizedDescription()));
}

} // namespace

QString KeptSecrets::read(const QString& item, const QString& owner) {
    const auto secret = secretsQueue().syncResult([&] { return Secrets::shared().get(item, owner); });
    logFailure("read", item, secret.error());
    return known_[{item, owner}] = QString::fromUtf8(secret.valueOr(""));
}

void KeptSecrets::keep(const QString& item, const QString& owner, const QString& value) {
    if (std::exchange(known_[{item, owner}], value) == value) return;
    const auto written = std::make_shared<std::promise<void>>();
    lastWrite_ = written->get_future();
    secretsQueue().async([item, owner, value, written] {
        auto& secrets = Secrets::shared();
        const auto done = value.isEmpty() ? secrets.remove(item, owner) : secrets.set(item, owner, value.toUtf8());
        logFailure("store", item, done.error());
        written->set_value();
    });
}

void KeptSecrets::settle() const {
    if (lastWrite_.valid()) lastWrite_.wait_for(std::chrono::seconds(1));
}

} // namespace vela
