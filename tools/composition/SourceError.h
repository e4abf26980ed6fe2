#pragma once

#include <QString>

namespace vela {

// What is wrong with an author's file, and where. Thrown within this tool alone.
struct SourceError {
    int line;
    QString what;
    QString file = {}; // another than the one at hand
};

} // namespace vela
