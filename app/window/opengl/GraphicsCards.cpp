#include "app/window/opengl/GraphicsCards.h"

#include "app/window/opengl/HYOpenGLContext.h"
#include "app/window/opengl/OpenGL.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QRegularExpression>
#include <shared_mutex>

// Last, for its macros.
#include <X11/Xlib.h>

namespace vela {

namespace {

// The drivers have a connection of their own, so that none holds up the toolkit's. Xlib's errors are harmless by now.
Display* driversConnection() {
    static Display* const connection = XOpenDisplay(nullptr);
    return connection;
}

template <class Function> Function extension(const char* name) {
    return reinterpret_cast<Function>(eglGetProcAddress(name));
}

bool hasExtension(const char* name) {
    return QByteArray(eglQueryString(EGL_NO_DISPLAY, EGL_EXTENSIONS)).split(' ').contains(name);
}

// "card0"; empty for a renderer without hardware.
QString nodeOf(EGLDeviceEXT device) {
    const auto query = extension<PFNEGLQUERYDEVICESTRINGEXTPROC>("eglQueryDeviceStringEXT");
    return query && device ? QFileInfo(QString::fromUtf8(query(device, EGL_DRM_DEVICE_FILE_EXT))).fileName()
                           : QString();
}

EGLDeviceEXT deviceOf(EGLDisplay display) {
    const auto query = extension<PFNEGLQUERYDISPLAYATTRIBEXTPROC>("eglQueryDisplayAttribEXT");
    EGLAttrib device = 0;
    return query && query(display, EGL_DEVICE_EXT, &device) ? reinterpret_cast<EGLDeviceEXT>(device) : nullptr;
}

// The cards that can be asked for by name.
QList<EGLDeviceEXT> selectableDevices() {
    const auto query = extension<PFNEGLQUERYDEVICESEXTPROC>("eglQueryDevicesEXT");
    QList<EGLDeviceEXT> devices(16);
    EGLint count = 0;
    if (!query || !hasExtension("EGL_EXT_explicit_device") || !query(EGLint(devices.size()), devices.data(), &count))
        return {};
    devices.resize(count);
    devices.removeIf([](EGLDeviceEXT device) { return nodeOf(device).isEmpty(); });
    return devices;
}

// Without a device, the one that drives the display.
std::optional<GraphicsCard> openCard(Display* connection, EGLDeviceEXT device) {
    const EGLAttrib wish[] = {EGL_DEVICE_EXT, reinterpret_cast<EGLAttrib>(device), EGL_NONE};
    GraphicsCard card;
    card.display = eglGetPlatformDisplay(EGL_PLATFORM_X11_KHR, connection, device ? wish : nullptr);
    card.visual = int(XVisualIDFromVisual(XDefaultVisual(connection, XDefaultScreen(connection))));
    if (!card.display || !eglInitialize(card.display, nullptr, nullptr)) return {};
    const auto probe = HYOpenGLContext::createRendererContext(card);
    if (!probe || !probe->use([&] {
            card.name = QString::fromLatin1(reinterpret_cast<const char*>(glGetString(GL_RENDERER)));
            card.version = QString::fromLatin1(reinterpret_cast<const char*>(glGetString(GL_VERSION)));
            return !card.name.isEmpty();
        }) ||
        !HYOpenGLContext::drawsIntoWindows(card))
        return {};

    QString identity = card.name.section(" (", 0, 0); // the brackets hold versions
    if (const QString node = nodeOf(deviceOf(card.display)); !node.isEmpty()) {
        const QString hardware = QStringLiteral("/sys/class/drm/%1/device").arg(node);
        card.driver = QFileInfo(QFileInfo(hardware + "/driver").canonicalFilePath()).fileName();
        identity += QFileInfo(hardware).canonicalFilePath();
    }
    card.rendererID = 0x10000 + qChecksum(identity.toUtf8());
    return card;
}

std::atomic<bool> hasEnded = false;

std::shared_timed_mutex& runningBlocks() {
    static auto& mutex = *new std::shared_timed_mutex; // threads outlive the statics
    return mutex;
}

void endOpenGL() {
    hasEnded = true;
    const std::unique_lock lock(runningBlocks(), std::chrono::seconds(3));
}

} // namespace

bool GraphicsCard::isAccelerated() const {
    static const QRegularExpression software("llvmpipe|softpipe|swrast|swiftshader|software",
                                             QRegularExpression::CaseInsensitiveOption);
    return !name.contains(software);
}

QList<GraphicsCard> findGraphicsCards() {
    Display* const connection = driversConnection();
    if (!connection) return {};
    QList<GraphicsCard> cards;
    const auto add = [&](EGLDeviceEXT device) {
        const auto card = openCard(connection, device);
        if (card && std::ranges::count(cards, card->rendererID, &GraphicsCard::rendererID) == 0) cards.append(*card);
    };
    add(nullptr);
    if (HYOpenGLPFAAllowOfflineRenderers)
        for (const EGLDeviceEXT device : selectableDevices()) add(device);
    return cards;
}

bool windowExists(uintptr_t window) {
    XWindowAttributes attributes;
    return XGetWindowAttributes(driversConnection(), window, &attributes);
}

void runOpenGL(const Queue& queue, Block block) {
    static std::once_flag once;
    std::call_once(once, qAddPostRoutine, endOpenGL);
    queue.async([block = std::move(block)]() mutable {
        const std::shared_lock lock(runningBlocks());
        if (!hasEnded) return std::exchange(block, nullptr)();
        static auto& kept = *new QList<Block>;
        static auto& mutex = *new std::mutex;
        const std::lock_guard keeping(mutex);
        kept.append(std::move(block));
    });
}

} // namespace vela
