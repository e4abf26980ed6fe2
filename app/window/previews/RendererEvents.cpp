#include "app/window/previews/RendererEvents.h"

#include "platform/threads/HostClock.h"
#include "platform/ui/keyboard/KeyCodes.h"

#include <QKeyEvent>
#include <QMouseEvent>

namespace vela {

static int typeOf(const QMouseEvent& event) {
    using enum RendererEvent::Type;
    const auto byButton = [](Qt::MouseButtons buttons, int left, int right, int other) {
        return buttons & Qt::LeftButton ? left : buttons & Qt::RightButton ? right : other;
    };
    if (event.type() == QEvent::MouseButtonRelease)
        return byButton(event.button(), LeftMouseUp, RightMouseUp, OtherMouseUp);
    if (event.type() != QEvent::MouseMove)
        return byButton(event.button(), LeftMouseDown, RightMouseDown, OtherMouseDown);
    if (!event.buttons()) return MouseMoved;
    return byButton(event.buttons(), LeftMouseDragged, RightMouseDragged, OtherMouseDragged);
}

RendererEvent rendererEvent(const QMouseEvent& event) {
    const int clicks = event.type() == QEvent::MouseButtonDblClick ? 2 : event.type() == QEvent::MouseMove ? 0 : 1;
    return {.type = typeOf(event),
            .modifierFlags = KeyCodes::modifierFlags(event.modifiers()),
            .timestamp = hostSeconds(),
            .clickCount = clicks,
            .pressure = event.buttons() ? 1.0 : 0.0};
}

std::optional<RendererEvent> rendererEvent(const QKeyEvent& event) {
    const bool isDown = event.type() == QEvent::KeyPress;
    const bool isModifier = (event.key() >= Qt::Key_Shift && event.key() <= Qt::Key_CapsLock) ||
                            event.key() == Qt::Key_AltGr || event.key() == Qt::Key_Super_L ||
                            event.key() == Qt::Key_Super_R;
    if (isModifier || (!isDown && event.isAutoRepeat())) return std::nullopt;
    const int code = KeyCodes::keyCode(event);
    const bool isPlain = !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
    return RendererEvent{.type = isDown ? RendererEvent::KeyDown : RendererEvent::KeyUp,
                         .modifierFlags = KeyCodes::modifierFlags(event.modifiers()),
                         .timestamp = hostSeconds(),
                         .characters = event.text(),
                         .charactersIgnoringModifiers = isPlain ? event.text() : KeyCodes::character(code),
                         .isRepeat = event.isAutoRepeat(),
                         .keyCode = code};
}

} // namespace vela
