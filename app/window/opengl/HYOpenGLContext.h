#pragma once

#include "app/window/opengl/GraphicsCards.h"

#include <mutex>

namespace vela {

// A context of OpenGL on one card, where it stays: who follows the user's choice makes a new one. After a reset of the
// card everything drawn with it is an error. It shares nothing with others, which would be lost with it. Any thread.
class HYOpenGLContext {
public:
    // Each is null when the card gives none.
    static std::unique_ptr<HYOpenGLContext> createRendererContext(const GraphicsCard& card);
    static std::unique_ptr<HYOpenGLContext> createScreenDrawingContext(const GraphicsCard& card);
    // A card without an output of its own may only draw into memory.
    static bool drawsIntoWindows(const GraphicsCard& card);

    HYOpenGLContext(void* display, void* format, void* context);
    ~HYOpenGLContext();
    HYOpenGLContext(const HYOpenGLContext&) = delete;

    // From now on it draws into that window, whose buffers are swapped in step with the screen. Once.
    bool setWindow(uintptr_t window);
    // Runs `work` with the context locked and current. False when it can't be used, or `work` answers so.
    bool use(const std::function<bool()>& work);
    // To be called within `use`.
    QSize windowSize() const;
    bool flushBuffer();

private:
    void *const display_, *const format_, *const context_;
    void* surface_ = nullptr;
    std::mutex mutex_;
};

} // namespace vela
