#include "platform/audio/AudioParameters.h"

namespace vela {

void AudioParameters::set(size_t slot, float value) {
    beginGroup();
    values_[slot].store(value, std::memory_order_relaxed);
    endGroup();
    if (auto observers = watched_->published.read())
        for (const auto& observer : *observers)
            if (observer.slot == slot) observer.signal->send();
}

void AudioParameters::endGroup() {
    version_.fetch_add(1);
    open_.fetch_sub(1);
}

bool AudioParameters::schedule(const AudioParameterEvent& event) {
    if (eventCount_ == events_.size()) return false;
    events_[eventCount_++] = event;
    return true;
}

Token AudioParameters::observe(size_t slot, const Queue& queue, Block handler) {
    const auto signal = std::make_shared<RealtimeSignal>(queue, std::move(handler));
    const auto watched = watched_;
    std::lock_guard lock(watched->mutex);
    watched->list.push_back({slot, signal});
    watched->published.publish(std::make_unique<Observers>(watched->list));
    return Token([watched, signal] {
        std::lock_guard lock(watched->mutex);
        std::erase_if(watched->list, [&](const Observer& observer) { return observer.signal == signal; });
        watched->published.publish(std::make_unique<Observers>(watched->list));
    });
}

AudioParameterCopy::AudioParameterCopy(std::shared_ptr<AudioParameters> parameters)
    : AudioParameterCopy(parameters, {{0, parameters->count()}}) {}

AudioParameterCopy::AudioParameterCopy(std::shared_ptr<AudioParameters> parameters, std::vector<Range> ranges)
    : parameters_(std::move(parameters)),
      ranges_(std::move(ranges)),
      values_(parameters_->count()),
      next_(parameters_->count()) {}

bool AudioParameterCopy::refresh() {
    auto& from = *parameters_;
    // A single value is written in a moment, so it is worth looking again. Who keeps a group open is not waited for.
    for (int tries = 0; tries < 200; ++tries) {
        const uint64_t version = from.version_.load();
        if (version == version_) return false;
        if (from.open_.load() != 0) continue;
        for (const auto& range : ranges_)
            for (size_t slot = range.first; slot < range.first + range.count; ++slot)
                next_[slot] = from.values_[slot].load(std::memory_order_acquire);
        if (from.open_.load() == 0 && from.version_.load() == version) {
            values_.swap(next_);
            version_ = version;
            return true;
        }
    }
    return false;
}

void AudioParameterCopy::set(size_t slot, float value) {
    values_[slot] = value;
    parameters_->set(slot, value);
}

} // namespace vela
