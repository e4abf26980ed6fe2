#pragma once

#include <exception>
#include <utility>

namespace vela {

// Lets a round of calls reach everybody although one of them throws; `rethrow` then passes the first exception on.
class FirstException {
public:
    template <typename F> void guard(F&& call) {
        try {
            call();
        } catch (...) {
            if (!first_) first_ = std::current_exception();
        }
    }
    explicit operator bool() const { return bool(first_); }
    void rethrow() {
        if (first_) std::rethrow_exception(std::exchange(first_, {}));
    }

private:
    std::exception_ptr first_;
};

} // namespace vela
