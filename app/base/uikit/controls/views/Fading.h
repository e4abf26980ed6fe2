#pragma once

class QWidget;

namespace vela {

// Lets a view that has just been shown come in softly.
void fadeIn(QWidget* view, int milliseconds);

} // namespace vela
