#pragma once

#include <QRectF>
#include <QString>
#include <optional>

class QWidget;

// Places of windows as a show stores them: "{{x, y}, {w, h}}", from the bottom left of the main screen.

namespace vela {

// Of a window that fills its screen, the place that it returns to.
QString storedStringFromFrameOf(const QWidget* window);
std::optional<QRectF> frameFromStoredString(const QString& text);

} // namespace vela
