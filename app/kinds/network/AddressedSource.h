#pragma once

#include "app/kinds/network/AddressSecrets.h"
#include "app/kinds/network/NetworkSource.h"

namespace vela {

// The base of sources that the user gives an address, or a text with addresses in it. Its passwords and passphrases are
// taken out, so that undo, remote control and logs never see them, and are sealed in the show.
class AddressedSource : public NetworkSource {
public:
    using NetworkSource::NetworkSource;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;

protected:
    // The property with the text, which is stored under its name.
    virtual const Property<QString>& address() const = 0;
    // What the property takes of a text that was typed.
    QString withoutSecrets(const QString& typed);
    QString addressWithSecrets() const { return secrets_.putInto(address()); }

private:
    void openSecrets(const QString& sealed);

    AddressSecrets secrets_;
};

} // namespace vela
