#pragma once

#include <QPointF>
#include <QString>
#include <optional>

namespace vela {

// A mouse or keyboard event on its way to a composition.
struct RendererEvent {
    enum Type {
        LeftMouseDown = 1,
        LeftMouseUp = 2,
        RightMouseDown = 3,
        RightMouseUp = 4,
        MouseMoved = 5,
        LeftMouseDragged = 6,
        RightMouseDragged = 7,
        MouseEntered = 8,
        MouseExited = 9,
        KeyDown = 10,
        KeyUp = 11,
        OtherMouseDown = 25,
        OtherMouseUp = 26,
        OtherMouseDragged = 27,
    };
    enum Modifier : unsigned {
        Shift = 0x20000,
        Control = 0x40000,
        Alternate = 0x80000,
        Command = 0x100000,
        Function = 0x800000,
    };

    int type = 0;
    unsigned modifierFlags = 0;
    double timestamp = 0; // seconds of the host clock
    int eventNumber = 0, clickCount = 0;
    double pressure = 0;
    QString characters, charactersIgnoringModifiers;
    bool isRepeat = false;
    int keyCode = 0;
};

// What a render is told beside the time.
struct RenderArguments {
    std::optional<RendererEvent> event;
    std::optional<QPointF> mouseLocation; // 0 to 1 across the picture, from the bottom left
};

} // namespace vela
