#pragma once

#include <cstdlib>
#include <memory>

namespace vela {

// Frees an answer of the X display, which its library leaves to the caller.
template <class T> auto owned(T* answer) {
    return std::unique_ptr<T, decltype(&std::free)>(answer, &std::free);
}

} // namespace vela
