#pragma once

#include <QString>

namespace vela {

// What an input method or a keyboard of another script types, such as "１２" and "۱٫۵", in the signs that numbers and
// times are read by. Each stays at its place.
QString inPlainSigns(QString text);

} // namespace vela
