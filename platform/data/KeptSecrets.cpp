#include "streaming/services/StreamSecrets.h"

#include "data/Secrets.h"
#include "threads/Log.h"
#include "threads/Queue.h"

namespace vela {

namespace {

const Queue& secretsQueue() {
    static const auto* queue = new Queue(QStringLiteral("StreamSecrets"));
    return *queue;
}

void logFailure(const char* verb, const QString& item, const Error& error) {
    if (!error || error.is(SecretErrorDomain, SecretNotFound)) return;
    velaLog(LogStreaming, 1, QStringLiteral("Cannot %1 %2: %3").arg(verb, item, error.localizedDescription()));
}

} // namespace

QString StreamSecrets::read(const QString& item, const QString& uuid) {
    const auto secret = secretsQueue().syncResult([&] { return Secrets::shared().get(item, uuid); });
    logFailure("read", item, secret.error());
    return known_[{item, uuid}] = QString::fromUtf8(secret.valueOr(""));
}

void StreamSecrets::keep(const QString& item, const QString& uuid, const QString& value) {
    if (std::exchange(known_[{item, uuid}], value) == value) return;
    const auto written = std::make_shared<std::promise<void>>();
    lastWrite_ = written->get_future();
    secretsQueue().async([item, uuid, value, written] {
        auto& secrets = Secrets::shared();
        const auto done = value.isEmpty() ? secrets.remove(item, uuid) : secrets.set(item, uuid, value.toUtf8());
        logFailure("store", item, done.error());
        written->set_value();
    });
}

void StreamSecrets::settle() const {
    if (lastWrite_.valid()) lastWrite_.wait_for(std::chrono::seconds(1));
}

} // namespace vela
