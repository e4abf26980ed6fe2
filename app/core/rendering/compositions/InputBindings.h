#pragma once

#include "platform/object/Value.h"

#include <QHash>
#include <mutex>

namespace vela {

// Which object stands behind the value of an input. Safe from any thread.
template <class T> class InputBindings {
public:
    Ref<T> value(const QString& inputKey) const {
        std::lock_guard lock(mutex_);
        return objects_.value(inputKey);
    }

    QList<Ref<T>> values() const {
        std::lock_guard lock(mutex_);
        QList<Ref<T>> bound = objects_.values();
        bound.removeAll(nullptr);
        return bound;
    }

    // Null unbinds.
    void bind(Ref<T> object, const QString& inputKey) {
        std::lock_guard lock(mutex_);
        objects_[inputKey].swap(object); // the old one is freed outside the lock
    }

private:
    mutable std::mutex mutex_;
    QHash<QString, Ref<T>> objects_;
};

} // namespace vela
