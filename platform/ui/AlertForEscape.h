#pragma once

class QWidget;

namespace vela {

// The newest alert that stands by itself, can be seen, and closes by Escape. It leaves the keyboard to other windows,
// which pass the key on when they have no use for it. Null without one.
QWidget* alertForEscape();

} // namespace vela
