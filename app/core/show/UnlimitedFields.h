#pragma once

#include "app/core/show/Field.h"

namespace vela {

// For settings whose limits are published, but not enforced.
inline Fields withoutLimits(const Fields& fields) {
    Fields unlimited;
    for (Field field : fields) {
        field.min = field.max = std::nullopt;
        unlimited = unlimited + Fields{field};
    }
    return unlimited;
}

} // namespace vela
