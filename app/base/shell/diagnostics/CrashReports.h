#pragma once

#include <QString>

namespace vela {

// From now on a fault that ends the process (a bad access, an abort, an exception that nobody caught) first leaves its
// kind and the calls that led there in that file. An empty path ends this.
void writeCrashReportsTo(const QString& path);

} // namespace vela
