#pragma once

#include "app/core/sources/HYSource.h"

namespace vela {

// Has the source say what it `lacks` to be seen, but only on air: before a show that is nobody's trouble. It is asked
// anew when one of the keys changes.
std::vector<Token> tellWhenMissedOnAir(HYSource& source, const QStringList& keys, std::function<QString()> lacks);

} // namespace vela
