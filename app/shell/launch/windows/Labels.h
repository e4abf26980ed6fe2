#pragma once

class QLabel;
class QString;

namespace vela {

// A small text beside or below others; a secondary one stands back.
QLabel* smallLabel(const QString& text, bool isSecondary = false);

} // namespace vela
