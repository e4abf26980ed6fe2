#pragma once

#include <QString>
#include <cstdio>

namespace vela {

// To standard output, for those who debug a surface. The log has none of it.
inline void printLine(const QString& line) {
    std::puts(qUtf8Printable(line));
}

} // namespace vela
