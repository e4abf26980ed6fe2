#pragma once

#include <memory>
#include <mutex>

namespace vela {

// The one back end of its kind: made when it is first asked for, unless another was put in its place.
template <typename T> class SharedBackEnd {
public:
    template <typename Make> static std::shared_ptr<T> get(Make make) {
        std::lock_guard lock(place().mutex_);
        if (!place().backEnd_) place().backEnd_ = make();
        return place().backEnd_;
    }
    static void set(std::shared_ptr<T> backEnd) {
        std::lock_guard lock(place().mutex_);
        std::swap(place().backEnd_, backEnd);
    }

private:
    static SharedBackEnd& place() {
        static auto& place = *new SharedBackEnd; // its threads may run to the very end
        return place;
    }

    std::mutex mutex_;
    std::shared_ptr<T> backEnd_;
};

} // namespace vela
