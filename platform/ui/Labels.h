#pragma once

#include <QString>

namespace vela {

// Lets labels go on in the next line within long names without blanks, such as those of files, which they would cut.
QString breakable(const QString& text);

} // namespace vela
