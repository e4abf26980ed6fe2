#include "app/core/show/Reach.h"

#include "app/core/show/Show.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"

#include <QCryptographicHash>

namespace vela {

namespace {

const QString rememberedKey = QStringLiteral("HYRememberedReaches"), allowedKey = QStringLiteral("allowed"),
              didAllow = QStringLiteral("HYReachesWereAllowed");
constexpr int mostRemembered = 2000;

struct Held {
    Reach reach, record;
    QList<Weak<Show>> shows;
};

std::mutex mutex;
auto& held = *new std::vector<Held>; // in the order in which they were read

auto find(const Reach& reach) {
    return std::ranges::find(held, reach, &Held::reach);
}

// Whatever else holds the show, this never frees it.
bool isSame(const Weak<Show>& one, const Weak<const Show>& other) {
    return !one.owner_before(other) && !other.owner_before(one);
}

bool isAmong(const QList<Weak<Show>>& shows, const Weak<const Show>& wanted) {
    return std::ranges::any_of(shows, [&](const Weak<Show>& each) { return isSame(each, wanted); });
}

// Without a show: for any.
bool isHeldFor(const Ref<Show>& show, const Reach& reach) {
    std::lock_guard lock(mutex);
    const auto entry = find(reach);
    return entry != held.end() && (!show || isAmong(entry->shows, show));
}

bool mayReachEverything() {
    return UserDefaults::standard().boolValue(ShowsMayReachEverything);
}

QString digestOf(const Reach& reach) {
    const QByteArray text = (reach.purpose + '\n' + reach.target).toUtf8();
    return QCryptographicHash::hash(text, QCryptographicHash::Sha256).toBase64();
}

bool isRemembered(const Reach& reach) {
    return UserDefaults::standard().value(rememberedKey).toList().contains(digestOf(reach));
}

void remember(const Reach& reach) {
    if (isRemembered(reach)) return;
    UserDefaults::standard().updateValue(rememberedKey, [&](const QVariant& stored) {
        return QVariantList{digestOf(reach)} + stored.toList().mid(0, mostRemembered - 1);
    });
}

} // namespace

void Reach::wasRead(const Ref<Show>& show, const QString& record) const {
    const Reach stored{purpose, record.isEmpty() ? target : record};
    if (target.isEmpty() || isRemembered(*this) || isRemembered(stored)) return;
    std::lock_guard lock(mutex);
    auto entry = find(*this);
    if (entry == held.end()) entry = held.insert(held.end(), {*this, stored, {}});
    entry->shows.removeIf([&](const Weak<Show>& each) { return each.expired() || isSame(each, Weak<Show>(show)); });
    entry->shows.append(show);
}

void Reach::wasStored(const Ref<Show>& show) const {
    if (!target.isEmpty() && !isHeldFor(show, *this)) allow({*this});
}

bool Reach::isHeldBack(const Ref<Show>& show) const {
    return isHeldFor(show, *this) && !mayReachEverything();
}

QList<Reach> Reach::heldBackIn(const Show& show) {
    QList<Reach> found;
    if (mayReachEverything()) return found;
    const auto wanted = weakOf(&show);
    std::lock_guard lock(mutex);
    for (const Held& each : held)
        if (isAmong(each.shows, wanted)) found.append(each.reach);
    return found;
}

void Reach::allow(const QList<Reach>& reaches) {
    QList<Reach> freed, records;
    for (const Reach& reach : reaches) {
        remember(reach);
        std::lock_guard lock(mutex);
        if (const auto entry = find(reach); entry != held.end()) {
            freed.append(reach);
            records.append(entry->record);
            held.erase(entry);
        }
    }
    for (const Reach& record : std::as_const(records)) remember(record);
    if (!freed.isEmpty())
        NotificationCenter::shared().post(didAllow, nullptr, {{allowedKey, QVariant::fromValue(freed)}});
}

Token Reach::observe(const Object* observer, std::function<void(const QList<Reach>&)> handler) {
    return NotificationCenter::shared().observe(
        observer, didAllow, nullptr,
        [handler = std::move(handler)](Notification& notification) {
            handler(notification.userInfo.value(allowedKey).value<QList<Reach>>());
        },
        dispatch_async_to_main_if_needed);
}

} // namespace vela
