#pragma once

#include "platform/object/Object.h"

#include <map>

namespace vela {

// Makes objects of a family by the class name under which they are stored. Each kind adds itself from its own file:
//
//     using Sources = ClassRegistry<HYSource, HYDocument*>;
//     static const bool isRegistered = Sources::shared().add<HYImageSource>("HYImageSource");
template <typename Base, typename... Args> class ClassRegistry {
public:
    using Maker = std::function<Ref<Base>(Args...)>;

    static ClassRegistry& shared() {
        static ClassRegistry registry;
        return registry;
    }

    template <typename T> bool add(const QString& name) {
        return add(name, [](Args... args) -> Ref<Base> { return vela::make<T>(std::forward<Args>(args)...); });
    }
    // A name that is taken goes to the newcomer.
    bool add(const QString& name, Maker maker) {
        std::lock_guard lock(mutex_);
        makers_.insert_or_assign(name, std::move(maker));
        return true;
    }
    void remove(const QString& name) {
        std::lock_guard lock(mutex_);
        makers_.erase(name);
    }

    bool contains(const QString& name) const { return bool(find(name)); }
    // Null for an unknown name.
    Ref<Base> make(const QString& name, Args... args) const {
        auto maker = find(name);
        return maker ? maker(std::forward<Args>(args)...) : nullptr;
    }
    QStringList names() const {
        std::lock_guard lock(mutex_);
        QStringList result;
        for (auto& [name, maker] : makers_) result.append(name);
        return result;
    }

private:
    Maker find(const QString& name) const {
        std::lock_guard lock(mutex_);
        auto found = makers_.find(name);
        return found == makers_.end() ? Maker() : found->second;
    }

    mutable std::mutex mutex_;
    std::map<QString, Maker> makers_;
};

} // namespace vela
