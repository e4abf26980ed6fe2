#pragma once

#include <QVariantMap>
#include <optional>

class QKeyEvent;

namespace vela {

// A key with its modifiers, in the numbers of KeyCodes. A value; the empty one stands for "no key assigned".
class NMHotkey {
public:
    NMHotkey() = default;
    NMHotkey(qint64 keyCode, quint64 modifierFlags) : keyCode_(keyCode), modifierFlags_(modifierFlags & 0xFFFF0000) {}
    static NMHotkey emptyHotkey() { return {}; }
    // None unless both entries are numbers.
    static std::optional<NMHotkey> hotkeyWithDictionary(const QVariantMap& dictionary);
    // The empty one for a key without a code.
    static NMHotkey hotkeyWithEvent(const QKeyEvent& event);

    qint64 keyCode() const { return keyCode_; }
    quint64 modifierFlags() const { return modifierFlags_; }
    bool isEmpty() const { return keyCode_ < 0; }
    QVariantMap dictionaryRepresentation() const;
    // For the user; empty for the empty hot key, as is the next.
    QString stringValue() const;
    QString debugDescription() const;

    friend bool operator==(const NMHotkey&, const NMHotkey&) = default;
    friend size_t qHash(const NMHotkey& key, size_t seed = 0) {
        return qHashMulti(seed, key.keyCode_, key.modifierFlags_);
    }
    // For sorting by what the user reads, "F2" before "F10": -1, 0 or 1. Any key comes before the empty one.
    int compare(const NMHotkey& other) const;

    // The notation of key bindings: "@", "^", "~" and "$" for the modifiers, then one character for the key.
    static QString modifierStringForModifierFlags(quint64 modifierFlags);
    static QString keyBindingCharacterStringForKeyCode(qint64 keyCode);
    static QString keyBindingStringForKeyCode(qint64 keyCode, quint64 modifierFlags);
    static QString characterStringForKeyCode(qint64 keyCode);

private:
    qint64 keyCode_ = -1;
    quint64 modifierFlags_ = 0;
};

} // namespace vela

Q_DECLARE_METATYPE(vela::NMHotkey)
