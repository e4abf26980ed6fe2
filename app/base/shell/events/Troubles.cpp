#include "app/base/shell/events/Troubles.h"

#include <algorithm>

namespace vela {

namespace {
constexpr Seconds brief(1);
}

bool Trouble::looksLike(const Trouble& other) const {
    const auto look = [](const Trouble& one) {
        return std::tie(one.text, one.weight, one.advice, one.remedy, one.kind, one.subject);
    };
    return look(*this) == look(other);
}

bool Troubles::callsForUser() const {
    return std::ranges::any_of(shown(), [](const Trouble& one) { return one.kind == Trouble::Kind::CallsForUser; });
}

template <typename Change> void Troubles::change(Change&& change) {
    Notices notices;
    QList<Trouble> due;
    {
        std::lock_guard lock(mutex_);
        change();
        for (const Told& each : std::as_const(told_)) {
            if (!each.isDue) continue;
            const auto same = std::ranges::find(due, each.trouble.text, &Trouble::text);
            if (same == due.end())
                due.append(each.trouble);
            else if (same->remedy.isEmpty())
                *same = each.trouble;
        }
        std::ranges::stable_sort(due, std::ranges::greater(), &Trouble::weight);
        if (!std::ranges::equal(due, shown(), &Trouble::looksLike)) shown.set(due, notices);
    }
    notices.deliver();
}

void Troubles::tell(const QString& subject, Trouble trouble) {
    trouble.subject = subject;
    change([&] {
        const auto before = std::ranges::find(told_, subject, [](const Told& one) { return one.trouble.subject; });
        const bool isKnown = before != told_.end();
        if (isKnown && before->trouble.kind == Trouble::Kind::CallsForUser && trouble.kind != before->trouble.kind)
            return;
        const bool isState = trouble.kind == Trouble::Kind::State;
        if (isKnown && isState && !trouble.text.isEmpty()) { // the same trouble in other words
            before->trouble = std::move(trouble);
            return;
        }
        if (isKnown) told_.erase(before);
        if (trouble.text.isEmpty()) return;
        told_.prepend({std::move(trouble), ++turns_, !isState});
        if (isState)
            Queue::main().after(brief, [weak = weakOf(this), turn = turns_] {
                if (const auto self = weak.lock()) self->becomeDue(turn);
            });
    });
}

void Troubles::becomeDue(uint64_t turn) {
    change([&] {
        for (Told& each : told_)
            if (each.turn == turn) each.isDue = true;
    });
}

void Troubles::withdraw(const QString& subject) {
    change([&] { told_.removeIf([&](const Told& one) { return one.trouble.subject == subject; }); });
}

} // namespace vela
