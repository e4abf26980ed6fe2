#pragma once

#include <QString>

namespace vela {

class Show;

// Names the step that has just been registered; with an "s" when it concerns several things.
void nameUndoAction(const Show& show, const QString& name, qsizetype count = 1);

} // namespace vela
