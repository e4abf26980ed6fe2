#pragma once

#include <atomic>

// What functions.cpp.in needs; nobody else includes it.

namespace vela {

// Libraries of the system that belong together.
class LateLibrary {
public:
    // `files` ends with a null pointer. `opened` is called once, when the files are open, and may be null.
    constexpr LateLibrary(const char* const* files, void (*opened)()) : files_(files), opened_(opened) {}
    // Makes it known to openLateLibraries.
    bool add();
    void open();
    void* find(const char* function);
    LateLibrary* next() const { return next_; }

private:
    const char* const* const files_;
    void (*const opened_)();
    LateLibrary* next_ = nullptr;
    std::atomic<bool> isOpen_ = false;
};

} // namespace vela
