#include "app/window/opengl/HYOpenGLContext.h"

#include "app/window/opengl/OpenGL.h"

#include <QScopeGuard>
#include <QSize>

namespace vela {

namespace {

struct PixelFormatWish {
    bool isForWindows, isAccelerated;
};

// Eight bits a colour; for windows, of their visual if there is one.
EGLConfig pixelFormat(const GraphicsCard& card, PixelFormatWish wish) {
    const std::pair<EGLint, EGLint> pairs[] = {{EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT},
                                               {EGL_SURFACE_TYPE, wish.isForWindows ? EGL_WINDOW_BIT : 0},
                                               {EGL_CONFIG_CAVEAT, wish.isAccelerated ? EGL_NONE : EGL_DONT_CARE},
                                               {EGL_RED_SIZE, 8},
                                               {EGL_ALPHA_SIZE, wish.isForWindows ? 0 : 8},
                                               {EGL_DEPTH_SIZE, wish.isForWindows ? 0 : 24}};
    QList<EGLint> attributes;
    for (const auto& [name, value] : pairs) attributes << name << value;
    attributes << EGL_NONE;
    QList<EGLConfig> formats(1024);
    EGLint count = 0;
    if (!eglChooseConfig(card.display, attributes.data(), formats.data(), EGLint(formats.size()), &count))
        return nullptr;
    formats.resize(count);

    const auto has = [&](EGLConfig format, EGLint name, EGLint wanted) {
        EGLint value = 0;
        return eglGetConfigAttrib(card.display, format, name, &value) && value == wanted;
    };
    formats.removeIf([&](EGLConfig format) { return !has(format, EGL_RED_SIZE, 8); });
    for (const EGLConfig format : formats)
        if (has(format, EGL_NATIVE_VISUAL_ID, card.visual)) return format;
    return formats.value(0);
}

std::unique_ptr<HYOpenGLContext> create(const GraphicsCard& card, PixelFormatWish wish) {
    const EGLConfig format = pixelFormat(card, wish);
    if (!format || !eglBindAPI(EGL_OPENGL_API)) return nullptr;
    // When a card is reset, as after another program has hung it, some drivers end every program whose contexts may not
    // be lost, and others let its pictures stand still.
    constexpr EGLint mayBeLost[] = {EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY, EGL_LOSE_CONTEXT_ON_RESET,
                                    EGL_NONE};
    EGLContext context = eglCreateContext(card.display, format, nullptr, mayBeLost);
    if (!context) context = eglCreateContext(card.display, format, nullptr, nullptr); // not all drivers know that
    return context ? std::make_unique<HYOpenGLContext>(card.display, format, context) : nullptr;
}

} // namespace

std::unique_ptr<HYOpenGLContext> HYOpenGLContext::createRendererContext(const GraphicsCard& card) {
    auto context = create(card, {.isForWindows = false, .isAccelerated = true});
    return context ? std::move(context) : create(card, {.isForWindows = false, .isAccelerated = false});
}

std::unique_ptr<HYOpenGLContext> HYOpenGLContext::createScreenDrawingContext(const GraphicsCard& card) {
    auto context = create(card, {.isForWindows = true, .isAccelerated = true});
    return context ? std::move(context) : create(card, {.isForWindows = true, .isAccelerated = false});
}

bool HYOpenGLContext::drawsIntoWindows(const GraphicsCard& card) {
    return pixelFormat(card, {.isForWindows = true, .isAccelerated = false}) != nullptr;
}

HYOpenGLContext::HYOpenGLContext(void* display, void* format, void* context)
    : display_(display), format_(format), context_(context) {}

HYOpenGLContext::~HYOpenGLContext() {
    if (surface_) eglDestroySurface(display_, surface_);
    eglDestroyContext(display_, context_);
}

bool HYOpenGLContext::setWindow(uintptr_t window) {
    std::unique_lock lock(mutex_);
    surface_ = eglCreateWindowSurface(display_, format_, window, nullptr);
    if (!surface_) return false;
    lock.unlock();
    return use([this] { return eglSwapInterval(display_, 1); });
}

// The context is let go again each time, since a queue changes its thread.
bool HYOpenGLContext::use(const std::function<bool()>& work) {
    const std::lock_guard lock(mutex_);
    if (!eglBindAPI(EGL_OPENGL_API) || !eglMakeCurrent(display_, surface_, surface_, context_)) return false;
    const auto letGo = qScopeGuard([this] { eglMakeCurrent(display_, nullptr, nullptr, nullptr); });
    return work();
}

QSize HYOpenGLContext::windowSize() const {
    QSize size;
    eglQuerySurface(display_, surface_, EGL_WIDTH, &size.rwidth());
    eglQuerySurface(display_, surface_, EGL_HEIGHT, &size.rheight());
    return size;
}

bool HYOpenGLContext::flushBuffer() {
    return eglSwapBuffers(display_, surface_);
}

} // namespace vela
