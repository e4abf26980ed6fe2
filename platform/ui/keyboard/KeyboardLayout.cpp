#include "platform/ui/keyboard/KeyboardLayout.h"

#include <QDeadlineTimer>
#include <QHash>
#include <memory>
#include <mutex>
#include <xkbcommon/xkbcommon-x11.h>

namespace vela {

namespace {

using Characters = QHash<int, QString>;
template <typename T> using Owned = std::unique_ptr<T, void (*)(T*)>;

// An accent that waits for its letter is shown by itself.
char32_t characterOf(xkb_keysym_t symbol) {
    switch (symbol) {
    case XKB_KEY_dead_grave:
        return U'`';
    case XKB_KEY_dead_acute:
        return U'´';
    case XKB_KEY_dead_circumflex:
        return U'^';
    case XKB_KEY_dead_tilde:
        return U'~';
    case XKB_KEY_dead_diaeresis:
        return U'¨';
    default:
        return xkb_keysym_to_utf32(symbol);
    }
}

Characters charactersOf(xkb_keymap* keymap, xkb_layout_index_t layout) {
    Characters characters;
    bool isLatin = false;
    for (xkb_keycode_t key = xkb_keymap_min_keycode(keymap); key <= xkb_keymap_max_keycode(keymap); ++key) {
        const xkb_keysym_t* symbols = nullptr;
        if (xkb_keymap_key_get_syms_by_level(keymap, key, layout, 0, &symbols) < 1) continue;
        const char32_t character = characterOf(symbols[0]);
        if (character) characters.insert(int(key), QString::fromUcs4(&character, 1));
        isLatin |= character == U'a';
    }
    return isLatin ? characters : Characters();
}

// Wayland desktops keep their X server's layout in step, so it answers for both.
Characters askDisplay() {
    const Owned<xcb_connection_t> display(xcb_connect(nullptr, nullptr), xcb_disconnect);
    if (xcb_connection_has_error(display.get()) ||
        !xkb_x11_setup_xkb_extension(display.get(), XKB_X11_MIN_MAJOR_XKB_VERSION, XKB_X11_MIN_MINOR_XKB_VERSION,
                                     XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS, nullptr, nullptr, nullptr, nullptr))
        return {};
    const int keyboard = xkb_x11_get_core_keyboard_device_id(display.get());
    const Owned<xkb_context> context(xkb_context_new(XKB_CONTEXT_NO_DEFAULT_INCLUDES), xkb_context_unref);
    if (keyboard < 0 || !context) return {};
    const Owned<xkb_keymap> keymap(
        xkb_x11_keymap_new_from_device(context.get(), display.get(), keyboard, XKB_KEYMAP_COMPILE_NO_FLAGS),
        xkb_keymap_unref);
    if (!keymap) return {};
    const Owned<xkb_state> state(xkb_x11_state_new_from_device(keymap.get(), display.get(), keyboard), xkb_state_unref);
    if (!state) return {};
    return charactersOf(keymap.get(), xkb_state_serialize_layout(state.get(), XKB_STATE_LAYOUT_EFFECTIVE));
}

} // namespace

QString characterInKeyboardLayout(int scanCode) {
    static struct Known {
        std::mutex mutex;
        Characters characters;
        QDeadlineTimer validity; // a list of a hundred keys asks the display once
    }& known = *new Known;
    std::lock_guard lock(known.mutex);
    if (known.validity.hasExpired()) {
        known.characters = askDisplay();
        known.validity.setRemainingTime(1000);
    }
    return known.characters.value(scanCode);
}

} // namespace vela
