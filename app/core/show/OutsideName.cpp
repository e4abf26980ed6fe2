#include "app/core/show/OutsideName.h"

#include "app/core/show/Show.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

// In which a show that closes may come back: it is reverted, and its guests are looked for at their service.
constexpr Seconds kept(3);

struct OutsideName::Place {
    OutsideName* wish; // null while the place is kept
    QUrl file;         // for the show that is there
};

// Those who want each name. The first wish has it.
std::map<QString, std::vector<OutsideName::Place>>& OutsideName::places() {
    requireMainThread();
    static auto& all = *new std::map<QString, std::vector<Place>>;
    return all;
}

OutsideName::OutsideName(const QString& name, const Ref<Show>& show, Block changed)
    : name(name), show_(show), changed_(std::make_shared<const Block>(std::move(changed))) {
    auto& all = places()[name];
    const QUrl file = show ? show->fileURL() : QUrl();
    const auto own = std::ranges::find_if(all, [&](const Place& each) { return !each.wish && each.file == file; });
    if (own == all.end()) {
        all.push_back({this, {}});
    } else {
        if (std::ranges::none_of(all.begin(), own, &Place::wish)) tell(name); // one behind us may have begun with it
        own->wish = this;
    }
}

OutsideName::~OutsideName() {
    const bool wasOurs = isOurs();
    auto& all = places()[name];
    const auto own = std::ranges::find(all, this, &Place::wish);
    const auto show = show_.lock();
    if (show && show->documentIsClosing() && !show->fileURL().isEmpty()) {
        *own = {nullptr, show->fileURL()};
        Queue::main().after(kept, [name = name] { giveUpKept(name); });
    } else {
        all.erase(own);
        if (all.empty())
            places().erase(name);
        else if (wasOurs)
            tell(name);
    }
}

void OutsideName::giveUpKept(const QString& name) {
    const auto found = places().find(name);
    if (found == places().end()) return;
    const bool wasFirst = !found->second.front().wish;
    std::erase_if(found->second, [](const Place& each) { return !each.wish; });
    if (found->second.empty())
        places().erase(found);
    else if (wasFirst)
        tell(name);
}

void OutsideName::take() {
    if (isOurs()) return;
    auto& all = places()[name];
    const auto own = std::ranges::find(all, this, &Place::wish);
    std::rotate(all.begin(), own, own + 1);
    tell(name);
}

OutsideName* OutsideName::first(const QString& name) {
    const auto found = places().find(name);
    if (found == places().end()) return nullptr;
    const auto holder = std::ranges::find_if(found->second, &Place::wish);
    return holder == found->second.end() ? nullptr : holder->wish;
}

// The last is told first: who has lost the name lets go before the new one begins.
void OutsideName::tell(const QString& name) {
    const auto& all = places()[name];
    for (auto each = all.rbegin(); each != all.rend(); ++each)
        if (each->wish)
            Queue::main().async([weak = std::weak_ptr(each->wish->changed_)] {
                if (const auto changed = weak.lock()) (*changed)();
            });
}

Ref<Show> OutsideName::holderOf(const QString& name) {
    const OutsideName* holder = first(name);
    return holder ? holder->show_.lock() : nullptr;
}

QString OutsideName::nameOfHolder() const {
    const auto holder = holderOf(name);
    return holder && holder != show_.lock() ? holder->displayName() : QString();
}

} // namespace vela
