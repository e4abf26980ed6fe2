#pragma once

#include "platform/threads/Queue.h"

#include <QList>

namespace vela {

// A renderer that can draw into windows of the X display.
struct GraphicsCard {
    int32_t rendererID = 0;  // the same at every launch; never 0
    QString name, version;   // as OpenGL tells them
    QString driver;          // the kernel's; may be empty
    void* display = nullptr; // its EGLDisplay, open for good
    int visual = 0;          // of the windows

    bool isAccelerated() const;
};

// False while a laptop's lid is closed: only the card that drives the display is offered then.
inline std::atomic<bool> HYOpenGLPFAAllowOfflineRenderers = true;

// The one that drives the display comes first. Loads the drivers, which takes a while.
QList<GraphicsCard> findGraphicsCards();
// Asks the display, since some drivers go on drawing into a window that has gone.
bool windowExists(uintptr_t window);

// All that calls a driver goes through here. Drivers take themselves apart when the process ends, so the application
// waits a moment for blocks that run, and later ones are never run nor destroyed.
void runOpenGL(const Queue& queue, Block block);

} // namespace vela
