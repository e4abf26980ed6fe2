#pragma once

#include <QString>
#include <cstdint>

class QKeyEvent;

// Keys as shows store them and compositions see them: a key code names a place on the keyboard, whatever the layout
// (36 is Return, 122 is F1, 0 the key right of Caps Lock). From any thread, unless it says otherwise.
namespace vela::KeyCodes {

inline constexpr int None = -1;

// Command is the key that the shortcuts of menus use, Ctrl. Control is Super, and Option is Alt.
enum ModifierFlag : uint32_t { Shift = 0x20000, Control = 0x40000, Option = 0x80000, Command = 0x100000 };

// The key's code, if it has one. An event that comes from no keyboard counts as typed on an American one.
int keyCode(const QKeyEvent& event);
// What the key is on an American keyboard; Qt::Key_unknown for a code that names none.
Qt::Key qtKey(int keyCode);

uint32_t modifierFlags(Qt::KeyboardModifiers modifiers);
Qt::KeyboardModifiers qtModifiers(uint64_t modifierFlags);
// The modifier keys that are held at this moment. Main thread.
uint32_t currentModifierFlags();

// What the key types by itself in the user's layout or, when that has no Latin letters, in the American one. Empty for
// keys that type nothing.
QString character(int keyCode);
// For the user: "Ctrl+Shift+A", "F5", "Num 1".
QString displayName(int keyCode, uint64_t modifierFlags = 0);

} // namespace vela::KeyCodes
