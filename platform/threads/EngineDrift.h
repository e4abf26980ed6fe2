#pragma once

#include <atomic>
#include <cstdint>

namespace vela {

// Compares an engine's time with the host's clock. Written by the engine's real-time thread, read from any.
class EngineDrift {
public:
    // The time, in seconds, of what the engine rendered last. The first call after a start is the
    // reference for all later ones.
    void measure(double engineSeconds, uint64_t hostTime) {
        if (!referenceHostTime_.load(std::memory_order_relaxed)) {
            startTime_.store(engineSeconds, std::memory_order_relaxed);
            drift_.store(0, std::memory_order_relaxed);
            referenceHostTime_.store(hostTime, std::memory_order_relaxed);
            return;
        }
        const double elapsed = double(int64_t(hostTime - referenceHostTime_.load(std::memory_order_relaxed))) / 1e9;
        drift_.store(elapsed - (engineSeconds - startTime_.load(std::memory_order_relaxed)), std::memory_order_relaxed);
    }
    // The next measurement is a new reference.
    void restart() { referenceHostTime_.store(0, std::memory_order_relaxed); }

    // Seconds by which the engine lags behind the host's clock.
    double seconds() const { return drift_.load(std::memory_order_relaxed); }
    uint64_t referenceHostTime() const { return referenceHostTime_.load(std::memory_order_relaxed); }
    double startTime() const { return startTime_.load(std::memory_order_relaxed); }

private:
    std::atomic<uint64_t> referenceHostTime_{0};
    std::atomic<double> startTime_{0}, drift_{0};
};

} // namespace vela
