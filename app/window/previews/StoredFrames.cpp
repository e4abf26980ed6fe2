#include "app/window/previews/StoredFrames.h"

#include "app/core/outputs/kinds/HYFullscreenOutputDestination.h"
#include "platform/data/Values.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWidget>

namespace vela {

namespace {

// Leads there, and back.
QRectF flipped(const QRectF& frame) {
    const QScreen* screen = QGuiApplication::primaryScreen();
    return {frame.x(), (screen ? screen->geometry().height() : 0) - frame.bottom(), frame.width(), frame.height()};
}

} // namespace

QString storedStringFromFrameOf(const QWidget* window) {
    return stringFromRect(flipped(window->isFullScreen() ? window->normalGeometry() : usualGeometryOf(window)));
}

std::optional<QRectF> frameFromStoredString(const QString& text) {
    const auto frame = rectFromString(text);
    return frame ? std::optional(flipped(*frame)) : std::nullopt;
}

} // namespace vela
