#pragma once

#include "platform/object/Value.h"

#include <mutex>
#include <vector>

namespace vela {

// Delegates, clients, consumers: held weakly, each of them once, in the order in which they came. Whoever is gone drops
// out by himself. Safe from any thread.
//
//     for (const auto& delegate : delegates_.all()) delegate->didReceive(sample);
template <typename T> class WeakList {
public:
    // False when it is in the list already.
    bool add(const Ref<T>& entry) {
        std::lock_guard lock(mutex_);
        std::erase_if(entries_, [](const Entry& one) { return one.object.expired(); });
        if (!entry || std::ranges::find(entries_, entry.get(), &Entry::address) != entries_.end()) return false;
        entries_.push_back({entry.get(), entry});
        return true;
    }
    // May be called by the entry's own destructor.
    void remove(const T* entry) {
        std::lock_guard lock(mutex_);
        std::erase_if(entries_, [entry](const Entry& one) { return one.address == entry; });
    }
    void clear() {
        std::lock_guard lock(mutex_);
        entries_.clear();
    }

    // The objects that are there now. They stay alive as long as the result, so let it go without a lock.
    QList<Ref<T>> all() const {
        QList<Ref<T>> alive;
        std::lock_guard lock(mutex_);
        for (const Entry& one : entries_)
            if (auto object = one.object.lock()) alive.append(std::move(object));
        return alive;
    }
    bool isEmpty() const { return all().isEmpty(); }

private:
    struct Entry {
        const T* address;
        Weak<T> object;
    };
    mutable std::mutex mutex_;
    std::vector<Entry> entries_;
};

} // namespace vela
