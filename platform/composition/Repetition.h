#pragma once

#include <QVariant>

namespace vela {

// Which copy of a repeated group is executed.
struct Repetition {
    int index = 0, count = 1;
    QVariant item; // its entry of the list that the group goes through
};

} // namespace vela
