#include "app/kinds/network/AddressedSource.h"

#include "app/core/show/Show.h"
#include "platform/data/Values.h"

namespace vela {

static const QString secretsKey = QStringLiteral("sealedSecrets");

Result<void> AddressedSource::setupWithProperties(const QVariantMap& properties) {
    takeObstacle(secrets_.open(stringValue(properties[secretsKey]).value_or(QString())));
    return NetworkSource::setupWithProperties(properties);
}

void AddressedSource::takeObstacle(const Error& obstacle) {
    setMissingSecrets(obstacle, [this] { takeObstacle(secrets_.open(secrets_.sealFor(address()))); });
}

QVariantMap AddressedSource::dictionaryRepresentation() const {
    QVariantMap dictionary = NetworkSource::dictionaryRepresentation();
    dictionary[secretsKey] = secrets_.sealFor(address());
    return dictionary;
}

QString AddressedSource::withoutSecrets(const QString& typed) {
    const QString bare = secrets_.takeFrom(typed);
    if (bare != typed && bare == address()())
        Queue::main().async([weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->secretsDidChange();
        });
    return bare;
}

// The property stays as it is, so nobody else hears of a new password for the same address.
void AddressedSource::secretsDidChange() {
    restart();
}

} // namespace vela
