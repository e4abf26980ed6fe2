#include "platform/ui/keyboard/KeyCodes.h"

#include "platform/ui/keyboard/KeyboardLayout.h"

#include <QGuiApplication>
#include <QKeyEvent>
#include <linux/input-event-codes.h>

namespace vela::KeyCodes {

namespace {

// X11 and Wayland both count the kernel's numbers from here.
constexpr int scanCodeOffset = 8;

struct Key {
    int code;
    int place;        // the kernel's number
    int qtKey;        // on an American keyboard
    char shifted = 0; // the sign that it types there with Shift
    bool isOnKeypad = false;

    bool typesText() const { return !isOnKeypad && qtKey > ' ' && qtKey < Qt::Key_Escape; }
};

// clang-format off
constexpr Key keys[] = {
    {0, KEY_A, 'A'}, {1, KEY_S, 'S'}, {2, KEY_D, 'D'}, {3, KEY_F, 'F'}, {4, KEY_H, 'H'}, {5, KEY_G, 'G'},
    {6, KEY_Z, 'Z'}, {7, KEY_X, 'X'}, {8, KEY_C, 'C'}, {9, KEY_V, 'V'}, {11, KEY_B, 'B'}, {12, KEY_Q, 'Q'},
    {13, KEY_W, 'W'}, {14, KEY_E, 'E'}, {15, KEY_R, 'R'}, {16, KEY_Y, 'Y'}, {17, KEY_T, 'T'}, {31, KEY_O, 'O'},
    {32, KEY_U, 'U'}, {34, KEY_I, 'I'}, {35, KEY_P, 'P'}, {37, KEY_L, 'L'}, {38, KEY_J, 'J'}, {40, KEY_K, 'K'},
    {45, KEY_N, 'N'}, {46, KEY_M, 'M'},

    {18, KEY_1, '1', '!'}, {19, KEY_2, '2', '@'}, {20, KEY_3, '3', '#'}, {21, KEY_4, '4', '$'}, {23, KEY_5, '5', '%'},
    {22, KEY_6, '6', '^'}, {26, KEY_7, '7', '&'}, {28, KEY_8, '8', '*'}, {25, KEY_9, '9', '('}, {29, KEY_0, '0', ')'},
    {24, KEY_EQUAL, '=', '+'}, {27, KEY_MINUS, '-', '_'}, {30, KEY_RIGHTBRACE, ']', '}'}, {33, KEY_LEFTBRACE, '[', '{'},
    {39, KEY_APOSTROPHE, '\'', '"'}, {41, KEY_SEMICOLON, ';', ':'}, {42, KEY_BACKSLASH, '\\', '|'},
    {43, KEY_COMMA, ',', '<'}, {44, KEY_SLASH, '/', '?'}, {47, KEY_DOT, '.', '>'}, {50, KEY_GRAVE, '`', '~'},
    {10, KEY_102ND, Qt::Key_section}, {93, KEY_YEN, Qt::Key_yen},

    {36, KEY_ENTER, Qt::Key_Return}, {48, KEY_TAB, Qt::Key_Tab}, {49, KEY_SPACE, Qt::Key_Space},
    {51, KEY_BACKSPACE, Qt::Key_Backspace}, {53, KEY_ESC, Qt::Key_Escape}, {114, KEY_INSERT, Qt::Key_Insert},
    {117, KEY_DELETE, Qt::Key_Delete}, {115, KEY_HOME, Qt::Key_Home}, {119, KEY_END, Qt::Key_End},
    {116, KEY_PAGEUP, Qt::Key_PageUp}, {121, KEY_PAGEDOWN, Qt::Key_PageDown}, {123, KEY_LEFT, Qt::Key_Left},
    {124, KEY_RIGHT, Qt::Key_Right}, {125, KEY_DOWN, Qt::Key_Down}, {126, KEY_UP, Qt::Key_Up},

    {122, KEY_F1, Qt::Key_F1}, {120, KEY_F2, Qt::Key_F2}, {99, KEY_F3, Qt::Key_F3}, {118, KEY_F4, Qt::Key_F4},
    {96, KEY_F5, Qt::Key_F5}, {97, KEY_F6, Qt::Key_F6}, {98, KEY_F7, Qt::Key_F7}, {100, KEY_F8, Qt::Key_F8},
    {101, KEY_F9, Qt::Key_F9}, {109, KEY_F10, Qt::Key_F10}, {103, KEY_F11, Qt::Key_F11}, {111, KEY_F12, Qt::Key_F12},
    {105, KEY_F13, Qt::Key_F13}, {107, KEY_F14, Qt::Key_F14}, {113, KEY_F15, Qt::Key_F15}, {106, KEY_F16, Qt::Key_F16},
    {64, KEY_F17, Qt::Key_F17}, {79, KEY_F18, Qt::Key_F18}, {80, KEY_F19, Qt::Key_F19}, {90, KEY_F20, Qt::Key_F20},

    {82, KEY_KP0, '0', 0, true}, {83, KEY_KP1, '1', 0, true}, {84, KEY_KP2, '2', 0, true}, {85, KEY_KP3, '3', 0, true},
    {86, KEY_KP4, '4', 0, true}, {87, KEY_KP5, '5', 0, true}, {88, KEY_KP6, '6', 0, true}, {89, KEY_KP7, '7', 0, true},
    {91, KEY_KP8, '8', 0, true}, {92, KEY_KP9, '9', 0, true}, {65, KEY_KPDOT, '.', 0, true},
    {67, KEY_KPASTERISK, '*', 0, true}, {69, KEY_KPPLUS, '+', 0, true}, {75, KEY_KPSLASH, '/', 0, true},
    {78, KEY_KPMINUS, '-', 0, true}, {81, KEY_KPEQUAL, '=', 0, true}, {76, KEY_KPENTER, Qt::Key_Enter, 0, true},
};
// clang-format on

constexpr struct {
    ModifierFlag flag;
    Qt::KeyboardModifier modifier;
    const char* name;
} modifierKeys[] = {{Control, Qt::MetaModifier, "Super"},
                    {Command, Qt::ControlModifier, "Ctrl"},
                    {Option, Qt::AltModifier, "Alt"},
                    {Shift, Qt::ShiftModifier, "Shift"}};

template <typename Test> const Key* findKey(Test test) {
    const Key* found = std::ranges::find_if(keys, test);
    return found == std::end(keys) ? nullptr : found;
}

const Key* keyWithCode(int code) {
    return findKey([code](const Key& key) { return key.code == code; });
}

const Key* keyOf(const QKeyEvent& event) {
    if (event.nativeScanCode() > scanCodeOffset)
        return findKey([&](const Key& key) { return key.place == int(event.nativeScanCode()) - scanCodeOffset; });
    const int typed = event.key() == Qt::Key_Backtab ? Qt::Key_Tab : event.key();
    const auto isTyped = [typed](const Key& key) { return key.qtKey == typed || (typed && key.shifted == typed); };
    const bool isOnKeypad = event.modifiers().testFlag(Qt::KeypadModifier);
    const Key* exact = findKey([&](const Key& key) { return isTyped(key) && key.isOnKeypad == isOnKeypad; });
    return exact ? exact : findKey(isTyped);
}

} // namespace

int keyCode(const QKeyEvent& event) {
    const Key* key = keyOf(event);
    return key ? key->code : None;
}

Qt::Key qtKey(int keyCode) {
    const Key* key = keyWithCode(keyCode);
    return key ? Qt::Key(key->qtKey) : Qt::Key_unknown;
}

uint32_t modifierFlags(Qt::KeyboardModifiers modifiers) {
    uint32_t flags = 0;
    for (const auto& key : modifierKeys)
        if (modifiers.testFlag(key.modifier)) flags |= key.flag;
    return flags;
}

Qt::KeyboardModifiers qtModifiers(uint64_t modifierFlags) {
    Qt::KeyboardModifiers modifiers;
    for (const auto& key : modifierKeys) modifiers.setFlag(key.modifier, modifierFlags & key.flag);
    return modifiers;
}

uint32_t currentModifierFlags() {
    return modifierFlags(QGuiApplication::queryKeyboardModifiers());
}

QString character(int keyCode) {
    const Key* key = keyWithCode(keyCode);
    if (!key || key->qtKey >= Qt::Key_Escape) return {};
    const QString inLayout = key->typesText() ? characterInKeyboardLayout(key->place + scanCodeOffset) : QString();
    return inLayout.isEmpty() ? QString(QChar(key->qtKey).toLower()) : inLayout;
}

QString displayName(int keyCode, uint64_t modifierFlags) {
    QString name;
    for (const auto& key : modifierKeys)
        if (modifierFlags & key.flag) name += QLatin1String(key.name) + '+';
    const Key* key = keyWithCode(keyCode);
    if (!key) return name + QStringLiteral("Key %1").arg(keyCode);
    if (key->isOnKeypad) name += QStringLiteral("Num ");
    // Letter by letter, so that "ß" does not become "SS".
    if (key->typesText()) return name + character(keyCode).front().toUpper();
    return name + QKeySequence(key->qtKey).toString(QKeySequence::NativeText);
}

} // namespace vela::KeyCodes
