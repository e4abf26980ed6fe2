#include "platform/ui/Views.h"

#include <map>

namespace vela {

namespace {

// Filled before `main`, and only read from then on.
std::multimap<QString, detail::ViewEntry>& entries() {
    static std::multimap<QString, detail::ViewEntry> all;
    return all;
}

const detail::ViewEntry* entryFor(const Ref<Object>& object, const QString& role) {
    if (!object) return nullptr;
    const detail::ViewEntry* best = nullptr;
    for (auto [at, end] = entries().equal_range(role); at != end; ++at) {
        const detail::ViewEntry& entry = at->second;
        if (entry.shows(*object) && (!best || best->catchesModel(entry.throwModel))) best = &entry;
    }
    return best;
}

} // namespace

bool detail::addView(const QString& role, const ViewEntry& entry) {
    entries().emplace(role, entry);
    return true;
}

Ref<ViewController> viewFor(const Ref<Object>& object, const QString& role) {
    const detail::ViewEntry* entry = entryFor(object, role);
    if (!entry) return nullptr;
    Ref<ViewController> controller = entry->make(object);
    controller->representedObject = object;
    return controller;
}

bool hasViewFor(const Ref<Object>& object, const QString& role) {
    return entryFor(object, role) != nullptr;
}

} // namespace vela
