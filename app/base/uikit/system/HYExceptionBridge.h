#pragma once

#include "platform/object/Result.h"

#include <functional>

namespace vela {

// Only tests call this.
class HYExceptionBridge {
public:
    // Runs the block. What it throws becomes an error with the exception's name as domain, code 0 and its user info.
    static Result<void> catchException(const std::function<void()>& block);
};

} // namespace vela
