#pragma once

#include <QCursor>

namespace vela {

// The cursor that a composition or a view asks for by name: "pointingHand", "closedHand", "resizeLeftRight" and so on,
// "plus" and "minus" for values that grow and shrink. The arrow for every other name.
QCursor cursorWithName(const QString& name);

} // namespace vela
