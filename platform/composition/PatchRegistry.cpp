#include "platform/composition/PatchRegistry.h"

namespace vela {

PatchRegistry& PatchRegistry::shared() {
    static PatchRegistry registry;
    return registry;
}

bool PatchRegistry::add(PatchInfo info, Maker maker) {
    std::lock_guard lock(mutex_);
    const QString name = info.className;
    return entries_.try_emplace(name, Entry{std::move(info), std::move(maker)}).second;
}

std::unique_ptr<Patch> PatchRegistry::make(const QString& className) const {
    Maker maker;
    {
        std::lock_guard lock(mutex_);
        const auto found = entries_.find(className);
        if (found == entries_.end()) return nullptr;
        maker = found->second.maker;
    }
    auto patch = maker();
    patch->className_ = className;
    return patch;
}

std::vector<PatchInfo> PatchRegistry::patches() const {
    std::lock_guard lock(mutex_);
    std::vector<PatchInfo> result;
    for (const auto& [name, entry] : entries_) result.push_back(entry.info);
    return result;
}

std::optional<PatchInfo> PatchRegistry::info(const QString& className) const {
    std::lock_guard lock(mutex_);
    const auto found = entries_.find(className);
    return found == entries_.end() ? std::nullopt : std::optional(found->second.info);
}

} // namespace vela
