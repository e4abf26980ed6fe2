#include "app/base/keys/NMHotkey.h"

#include "platform/data/Values.h"
#include "platform/ui/keyboard/KeyCodes.h"

#include <QCollator>
#include <QKeyEvent>

namespace vela {

// Stored numbers may be of any size.
static int asKeyCode(qint64 number) {
    return std::in_range<int>(number) ? int(number) : KeyCodes::None;
}

std::optional<NMHotkey> NMHotkey::hotkeyWithDictionary(const QVariantMap& dictionary) {
    const auto code = integerValue(dictionary.value("KeyCode")),
               flags = integerValue(dictionary.value("ModifierFlags"));
    if (!code || !flags) return std::nullopt;
    return NMHotkey(*code, quint64(*flags));
}

NMHotkey NMHotkey::hotkeyWithEvent(const QKeyEvent& event) {
    const int code = KeyCodes::keyCode(event);
    return code == KeyCodes::None ? NMHotkey() : NMHotkey(code, KeyCodes::modifierFlags(event.modifiers()));
}

QVariantMap NMHotkey::dictionaryRepresentation() const {
    return {{"KeyCode", keyCode_}, {"ModifierFlags", qint64(modifierFlags_)}};
}

QString NMHotkey::stringValue() const {
    return isEmpty() ? QString() : KeyCodes::displayName(asKeyCode(keyCode_), modifierFlags_);
}

QString NMHotkey::debugDescription() const {
    if (isEmpty()) return {};
    return QStringLiteral("%1 - ModifierFlags:%2 KeyCode:%3")
        .arg(stringValue(), QString::number(modifierFlags_), QString::number(keyCode_));
}

int NMHotkey::compare(const NMHotkey& other) const {
    if (other.isEmpty()) return -1;
    if (isEmpty()) return 0;
    QCollator collator{QLocale(QLocale::English)};
    collator.setNumericMode(true);
    collator.setCaseSensitivity(Qt::CaseInsensitive);
    return std::clamp(collator.compare(stringValue(), other.stringValue()), -1, 1);
}

QString NMHotkey::modifierStringForModifierFlags(quint64 modifierFlags) {
    using namespace KeyCodes;
    QString text;
    for (auto [flag, sign] : {std::pair{Command, '@'}, {Control, '^'}, {Option, '~'}, {Shift, '$'}})
        if (modifierFlags & flag) text += QLatin1Char(sign);
    return text;
}

QString NMHotkey::characterStringForKeyCode(qint64 keyCode) {
    return KeyCodes::character(asKeyCode(keyCode));
}

QString NMHotkey::keyBindingCharacterStringForKeyCode(qint64 keyCode) {
    static constexpr std::pair<Qt::Key, char16_t> special[] = {
        {Qt::Key_Return, 13},     {Qt::Key_Tab, 9},           {Qt::Key_Backspace, 8},  {Qt::Key_Escape, 27},
        {Qt::Key_Enter, 3},       {Qt::Key_Delete, 127},      {Qt::Key_Up, 0xF700},    {Qt::Key_Down, 0xF701},
        {Qt::Key_Left, 0xF702},   {Qt::Key_Right, 0xF703},    {Qt::Key_Home, 0xF729},  {Qt::Key_End, 0xF72B},
        {Qt::Key_PageUp, 0xF72C}, {Qt::Key_PageDown, 0xF72D}, {Qt::Key_Insert, 0xF746}};
    const Qt::Key key = KeyCodes::qtKey(asKeyCode(keyCode));
    if (key >= Qt::Key_F1 && key <= Qt::Key_F19) return QChar(0xF704 + (key - Qt::Key_F1));
    for (const auto& [named, character] : special)
        if (named == key) return QChar(character);
    return characterStringForKeyCode(keyCode);
}

QString NMHotkey::keyBindingStringForKeyCode(qint64 keyCode, quint64 modifierFlags) {
    return modifierStringForModifierFlags(modifierFlags) + keyBindingCharacterStringForKeyCode(keyCode);
}

} // namespace vela
