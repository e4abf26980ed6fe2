#pragma once

#include "platform/object/Object.h"

class QMenu;

namespace vela {

class HYProtocolRenderer;
struct EditedInput;

// Where remote control finds one input of a variant or a composition source. Addresses are empty for all else.
class InputAddresses {
public:
    explicit InputAddresses(const EditedInput& input);

    bool exist() const { return !endpoint_.isEmpty(); }
    bool isOfVariant() const { return !layerEndpoint_.isEmpty(); }

    QString readURL() const;
    QString changeURL(const QVariant& value) const;
    // The identifier for an input that takes a source; nothing for a secret.
    QVariant currentValue() const;
    // Of a variant's signal.
    QString signalEndpoint() const;

private:
    const QString key_;
    QString endpoint_, layerEndpoint_;
    Ref<HYProtocolRenderer> renderer_;
};

// An item that puts the text on the clipboard, or beeps when that is empty.
void addCopyItem(QMenu& menu, const QString& title, const QString& text);

} // namespace vela
