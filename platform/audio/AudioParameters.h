#pragma once

#include "platform/audio/AudioUnit.h"
#include "platform/threads/Published.h"
#include "platform/threads/RealtimeSignal.h"

#include <array>
#include <vector>

namespace vela {

// The values of one unit's parameters, by slot. Written from any thread, also a rendering one; read by the unit's
// kernel through a copy of its own.
class AudioParameters {
public:
    explicit AudioParameters(size_t count) : values_(count) {}

    size_t count() const { return values_.size(); }
    float value(size_t slot) const { return values_[slot].load(std::memory_order_relaxed); }
    void set(size_t slot, float value);

    // Between these, renders keep the old values.
    void beginGroup() { open_.fetch_add(1); }
    void endGroup();

    // Rendering thread: the events of the present render. False when there are too many.
    bool schedule(const AudioParameterEvent& event);
    const AudioParameterEvent* begin() const { return events_.data(); }
    const AudioParameterEvent* end() const { return events_.data() + eventCount_; }
    void clearEvents() { eventCount_ = 0; }

    [[nodiscard]] Token observe(size_t slot, const Queue& queue, Block handler);

    std::atomic<bool> isBypassed{false};

private:
    friend class AudioParameterCopy;
    struct Observer {
        size_t slot;
        std::shared_ptr<RealtimeSignal> signal;
    };
    using Observers = std::vector<Observer>;

    std::vector<std::atomic<float>> values_;
    std::atomic<int> open_{0};         // groups being written
    std::atomic<uint64_t> version_{1}; // of all values
    std::array<AudioParameterEvent, 64> events_;
    uint32_t eventCount_ = 0;

    // Shared with the tokens.
    struct Watched {
        std::mutex mutex;
        Observers list;
        Published<Observers> published;
    };
    std::shared_ptr<Watched> watched_ = std::make_shared<Watched>();
};

// What a kernel knows of the parameters. Brought up to date at the start of a render.
class AudioParameterCopy {
public:
    // A run of slots that the kernel uses.
    struct Range {
        size_t first, count;
    };
    explicit AudioParameterCopy(std::shared_ptr<AudioParameters> parameters);
    AudioParameterCopy(std::shared_ptr<AudioParameters> parameters, std::vector<Range> ranges);

    // True when there are new values.
    bool refresh();
    float operator[](size_t slot) const { return values_[slot]; }
    // What the value was before the last refresh, if that brought new ones.
    float before(size_t slot) const { return next_[slot]; }
    const float* data() const { return values_.data(); }
    // Sets a value for everyone.
    void set(size_t slot, float value);
    AudioParameters& parameters() const { return *parameters_; }

private:
    std::shared_ptr<AudioParameters> parameters_;
    std::vector<Range> ranges_;
    std::vector<float> values_, next_;
    uint64_t version_ = 0;
};

} // namespace vela
