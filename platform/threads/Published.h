#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>

namespace vela {

// Hands an immutable value from the threads that configure to those that render. Readers never wait, lock or free; who
// publishes waits until the readers of the value before have let go, so what that value led to can be freed afterwards.
template <typename T> class Published {
public:
    explicit Published(std::unique_ptr<const T> value = nullptr) : value_(value.release()) {}
    ~Published() { delete value_.load(); }
    Published(const Published&) = delete;
    Published& operator=(const Published&) = delete;

    // Keeps the value that was current when it was made. Keep it for one render at most.
    class Reading {
    public:
        explicit Reading(const Published& from) : from_(from) {
            for (;;) {
                const uint64_t turn = from.turn_.load();
                readers_ = &from.readers_[turn & 1];
                readers_->fetch_add(1);
                if (from.turn_.load() == turn) break;
                readers_->fetch_sub(1); // published in between: who publishes may not have seen this reader
            }
            value_ = from.value_.load();
        }
        ~Reading() { readers_->fetch_sub(1); }
        Reading(const Reading&) = delete;
        Reading& operator=(const Reading&) = delete;

        const T* get() const { return value_; }
        const T* operator->() const { return value_; }
        const T& operator*() const { return *value_; }
        explicit operator bool() const { return value_; }

    private:
        const Published& from_;
        std::atomic<int>* readers_;
        const T* value_;
    };
    Reading read() const { return Reading(*this); }

    // When it returns nobody reads the value before any more, and it is freed. Never call it while reading.
    void publish(std::unique_ptr<const T> value) { exchange(std::move(value)); }
    // As above, but leaves the value before to the caller.
    std::unique_ptr<const T> exchange(std::unique_ptr<const T> value) {
        std::lock_guard lock(publishing_);
        std::unique_ptr<const T> before(value_.exchange(value.release()));
        const uint64_t turn = turn_.fetch_add(1);
        for (int tries = 0; readers_[turn & 1].load() != 0; ++tries) {
            if (tries < 100)
                std::this_thread::yield();
            else
                std::this_thread::sleep_for(std::chrono::microseconds(50));
        }
        return before;
    }

private:
    std::atomic<const T*> value_;
    std::atomic<uint64_t> turn_{0};
    mutable std::atomic<int> readers_[2] = {0, 0}; // of even and odd turns
    std::mutex publishing_;
};

} // namespace vela
