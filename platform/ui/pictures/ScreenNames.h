#pragma once

#include <QString>

class QScreen;

namespace vela {

// The name by which a screen is chosen. It has that again when it returns, while some desktops tell the toolkit another
// one each time. Main thread.
QString nameOf(const QScreen* screen);

} // namespace vela
