#include "app/core/show/Reach.h"

#include "app/core/show/Show.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/UndoManager.h"
#include "platform/threads/MainThread.h"

#include <QCryptographicHash>

namespace vela {

static size_t qHash(const Reach& reach, size_t seed = 0) {
    return qHashMulti(seed, reach.purpose, reach.target);
}

namespace {

const QString rememberedKey = QStringLiteral("HYRememberedReaches"), allowedKey = QStringLiteral("allowed"),
              didAllow = QStringLiteral("HYReachesWereAllowed"), formerPurposes = QStringLiteral("former");
constexpr int mostRemembered = 2000; // for each purpose, so that a script's many pictures push out no server

using Shows = QList<Weak<Show>>;

// What waits for the user's word.
struct Held {
    Reach reach, record;
    Shows readBy;   // have brought it along
    Shows wantedBy; // something in them has tried to reach it, though nobody had entered it there
};

struct Entered {
    Shows shows;
    bool isUsersWord = false;
};

std::mutex mutex;
auto& held = *new std::vector<Held>; // in the order in which they came
auto& entered = *new QHash<Reach, Entered>;

thread_local bool hadPasswordHere = false;

auto find(const Reach& reach) {
    return std::ranges::find(held, reach, &Held::reach);
}

auto findOrAdd(const Reach& reach) {
    const auto entry = find(reach);
    return entry == held.end() ? held.insert(held.end(), {reach, reach, {}, {}}) : entry;
}

// Whatever else holds the show, this never frees it.
bool isSame(const Weak<Show>& one, const Weak<const Show>& other) {
    return !one.owner_before(other) && !other.owner_before(one);
}

bool isAmong(const Shows& shows, const Weak<const Show>& wanted) {
    return std::ranges::any_of(shows, [&](const Weak<Show>& each) { return isSame(each, wanted); });
}

// Also those that have closed.
bool remove(Shows& shows, const Ref<Show>& show) {
    const bool wasThere = isAmong(shows, Weak<Show>(show));
    shows.removeIf([&](const Weak<Show>& each) { return each.expired() || isSame(each, Weak<Show>(show)); });
    return wasThere;
}

void add(Shows& shows, const Ref<Show>& show) {
    remove(shows, show);
    shows.append(show);
}

// Each with the mutex held. Without a show: for any.
bool wasReadFor(const Ref<Show>& show, const Reach& reach) {
    const auto entry = find(reach);
    return entry != held.end() && (show ? isAmong(entry->readBy, Weak<Show>(show)) : !entry->readBy.isEmpty());
}
bool isHeldFor(const Ref<Show>& show, const Reach& reach) {
    const auto entry = find(reach);
    return entry != held.end() && (!show || wasReadFor(show, reach) || isAmong(entry->wantedBy, Weak<Show>(show)));
}
bool wasEnteredIn(const Ref<Show>& show, const Reach& reach) {
    const auto known = entered.constFind(reach);
    return known != entered.cend() && (!show || isAmong(known->shows, Weak<Show>(show)));
}

bool mayReachEverything() {
    return UserDefaults::standard().boolValue(ShowsMayReachEverything);
}

QString digestOf(const Reach& reach) {
    const QByteArray text = (reach.purpose + '\n' + reach.target).toUtf8();
    return QCryptographicHash::hash(text, QCryptographicHash::Sha256).toBase64();
}

// By purpose. Earlier versions had one list for all.
QVariantMap rememberedIn(const QVariant& stored) {
    return mapValue(stored).value_or(QVariantMap{{formerPurposes, stored.toList()}});
}

bool isRemembered(const Reach& reach) {
    const QVariantMap all = rememberedIn(UserDefaults::standard().value(rememberedKey));
    const QString digest = digestOf(reach);
    return all.value(reach.purpose).toList().contains(digest) || all.value(formerPurposes).toList().contains(digest);
}

void remember(const Reach& reach) {
    if (isRemembered(reach)) return;
    UserDefaults::standard().updateValue(rememberedKey, [&](const QVariant& stored) {
        QVariantMap all = rememberedIn(stored);
        all[reach.purpose] =
            QVariantList{digestOf(reach)} + all.value(reach.purpose).toList().mid(0, mostRemembered - 1);
        return QVariant(all);
    });
}

void tellAllowed(const QList<Reach>& reaches) {
    if (reaches.isEmpty()) return;
    NotificationCenter::shared().post(didAllow, nullptr, {{allowedKey, QVariant::fromValue(reaches)}});
}

} // namespace

void Reach::wasRead(const Ref<Show>& show, const QString& record) const {
    if (target.isEmpty()) return;
    const Reach stored{purpose, record.isEmpty() ? target : record};
    const bool isAllowed = isRemembered(*this) || isRemembered(stored);
    std::lock_guard lock(mutex);
    if (isAllowed) {
        Entered& known = entered[*this];
        add(known.shows, show);
        known.isUsersWord = true;
    } else if (!show || !wasEnteredIn(show, *this)) { // else it is a copy, or undo brings it back
        const auto entry = findOrAdd(*this);
        entry->record = stored;
        add(entry->readBy, show);
    }
}

void Reach::wasEntered(const Ref<Show>& show) const {
    if (target.isEmpty()) return;
    std::unique_lock lock(mutex);
    if (wasReadFor(show, *this)) return;
    Entered& known = entered[*this];
    add(known.shows, show);
    known.isUsersWord |= !ChangesFromElsewhere::areHere() || hadPasswordHere;
    const auto entry = find(*this);
    if (entry == held.end() || !remove(entry->wantedBy, show)) return;
    if (entry->readBy.isEmpty() && entry->wantedBy.isEmpty()) held.erase(entry);
    lock.unlock();
    tellAllowed({*this}); // whoever was refused may have been quicker
}

void Reach::wasStored(const Ref<Show>& show) const {
    std::unique_lock lock(mutex);
    const bool isUsersWord = !wasReadFor(show, *this) && wasEnteredIn(show, *this) && entered.value(*this).isUsersWord;
    lock.unlock();
    if (isUsersWord) allow({*this});
}

bool Reach::isHeldBack(const Ref<Show>& show) const {
    if (target.isEmpty() || mayReachEverything()) return false;
    std::unique_lock lock(mutex);
    if (isHeldFor(show, *this)) return true;
    if (wasEnteredIn(show, *this)) return false;
    lock.unlock();
    if (isRemembered(*this)) return false;
    lock.lock();
    add(findOrAdd(*this)->wantedBy, show);
    return true;
}

bool Reach::areAllowed(const Ref<Show>& show, const QList<Reach>& reaches) {
    return !reaches.isEmpty() && std::ranges::all_of(reaches, [&](const Reach& reach) {
        return reach.isHarmless() || (!reach.target.isEmpty() && !reach.isHeldBack(show));
    });
}

QList<Reach> Reach::heldBackIn(const Show& show) {
    QList<Reach> found;
    if (mayReachEverything()) return found;
    const auto wanted = weakOf(&show);
    std::lock_guard lock(mutex);
    for (const Held& each : held)
        if (isAmong(each.readBy, wanted) || isAmong(each.wantedBy, wanted)) found.append(each.reach);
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
    tellAllowed(freed);
}

Token Reach::observe(const Object* observer, std::function<void(const QList<Reach>&)> handler) {
    return NotificationCenter::shared().observe(
        observer, didAllow, nullptr,
        [handler = std::move(handler)](Notification& notification) {
            handler(notification.userInfo.value(allowedKey).value<QList<Reach>>());
        },
        dispatch_async_to_main_if_needed);
}

EnteredByRemote::EnteredByRemote(bool hadPassword) : before_(std::exchange(hadPasswordHere, hadPassword)) {}

EnteredByRemote::~EnteredByRemote() {
    hadPasswordHere = before_;
}

} // namespace vela
