#pragma once

#include <limits>
#include <memory>
#include <type_traits>

namespace vela {

constexpr int allHelpers = std::numeric_limits<int>::max();

void parallelForRaw(int count, void* body, void (*call)(void* body, int index), int helpers);

// Calls `body(0)` to `body(count - 1)`, spread over all processors, and returns when all are done. For short work such
// as the bands of a picture. The caller works too, so calls may nest and come from many threads. `body` must not throw.
// Waking many threads for little takes longer than the work: then `helpers` says how many are enough. If after two
// milliseconds they are not, the others come, too.
template <typename Body> void parallelFor(int count, Body&& body, int helpers = allHelpers) {
    parallelForRaw(
        count, const_cast<void*>(static_cast<const void*>(std::addressof(body))),
        [](void* raw, int index) { (*static_cast<std::remove_reference_t<Body>*>(raw))(index); }, helpers);
}

} // namespace vela
