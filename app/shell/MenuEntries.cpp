/*
 * Collects menu entries in one list that stays sorted by place, and hands out copies of it.
 */
#include "shell/MenuEntries.h"

#include <algorithm>
#include <mutex>

namespace vela {

namespace {
std::mutex mutex;
QList<MenuEntry>& entries() {
    static auto& entries = *new QList<MenuEntry>; // filled before main
    return entries;
}
} // namespace

bool addMenuEntry(const MenuEntry& entry) {
    std::lock_guard lock(mutex);
    // Finds the spot behind entries of the same place, so equal ones keep the order in which they
    // were added.
    auto after = std::upper_bound(entries().begin(), entries().end(), entry,
                                  [](const MenuEntry& a, const MenuEntry& b) { return a.place < b.place; });
    entries().insert(after, entry);
    return true;
}

QList<MenuEntry> menuEntries() {
    std::lock_guard lock(mutex);
    return entries();
}

} // namespace vela
