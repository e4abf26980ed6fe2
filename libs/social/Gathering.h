#pragma once

#include <QList>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

namespace vela {

// Collects what several requests that run side by side come back with. Copies name the same one; safe from any thread.
template <typename T> class Gathering {
public:
    // `done` runs once, where the last place is settled; at once when there are none. It gets the values in the order
    // of their places.
    Gathering(qsizetype places, std::function<void(const QList<T>&)> done) : state_(std::make_shared<State>()) {
        state_->values.resize(places);
        state_->open = places;
        state_->done = std::move(done);
        if (places == 0) state_->done({});
    }

    // Once for each place. Without a value it is left out.
    void settle(qsizetype place, std::optional<T> value) const {
        {
            std::lock_guard lock(state_->mutex);
            state_->values[place] = std::move(value);
            if (--state_->open > 0) return;
        }
        QList<T> found;
        for (const auto& each : state_->values)
            if (each) found.append(*each);
        state_->done(found);
    }

private:
    struct State {
        std::mutex mutex;
        std::vector<std::optional<T>> values;
        qsizetype open = 0;
        std::function<void(const QList<T>&)> done;
    };
    std::shared_ptr<State> state_;
};

} // namespace vela
