#include "app/base/shell/MenuEntries.h"

#include <algorithm>
#include <mutex>

namespace vela {

namespace {

std::mutex mutex;

QList<MenuEntry>& entries() {
    static auto& entries = *new QList<MenuEntry>; // filled before main
    return entries;
}

struct ApplicationActions : Responder {
    ApplicationActions() { Actions::addApplicationResponder(this); }
    using Responder::addAction;
};

} // namespace

bool addMenuEntry(const MenuEntry& entry) {
    std::lock_guard lock(mutex);
    auto after = std::upper_bound(entries().begin(), entries().end(), entry,
                                  [](const MenuEntry& a, const MenuEntry& b) { return a.place < b.place; });
    entries().insert(after, entry);
    return true;
}

bool addMenuEntry(const MenuEntry& entry, Responder::Run run, Responder::Validate validate) {
    return addMenuEntry(entry) && addApplicationAction(entry.action, std::move(run), std::move(validate));
}

QList<MenuEntry> menuEntries() {
    std::lock_guard lock(mutex);
    return entries();
}

bool addApplicationAction(const QString& action, Responder::Run run, Responder::Validate validate) {
    static auto& actions = *new ApplicationActions; // until the process ends
    actions.addAction(action, std::move(run), std::move(validate));
    return true;
}

} // namespace vela
