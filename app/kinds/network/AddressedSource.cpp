#include "app/kinds/network/AddressedSource.h"

#include "app/core/show/Show.h"
#include "platform/data/Values.h"

namespace vela {

static const QString secretsKey = QStringLiteral("sealedSecrets");

Result<void> AddressedSource::setupWithProperties(const QVariantMap& properties) {
    openSecrets(stringValue(properties[secretsKey]).value_or(QString()));
    return NetworkSource::setupWithProperties(properties);
}

// The property stays as it is, so nobody else hears of a new password for the same address.
void AddressedSource::openSecrets(const QString& sealed) {
    const QString before = addressWithSecrets();
    const Error obstacle = secrets_.open(sealed);
    if (addressWithSecrets() != before) restart();
    setMissingSecrets(obstacle, [this] { openSecrets(secrets_.sealFor(address())); });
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
            if (const auto self = weak.lock()) self->restart();
        });
    return bare;
}

} // namespace vela
