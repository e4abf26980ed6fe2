#include "platform/object/Observation.h"

#include "platform/object/ClassTable.h"
#include "platform/object/FirstException.h"
#include "platform/object/Property.h"

#include <algorithm>

namespace vela {

namespace {

// A value to be kept for later: its objects are held weakly, so that nobody lives on only for being an old value.
QVariant remembered(const QVariant& value) {
    if (value.metaType() == QMetaType::fromType<Ref<Object>>())
        return QVariant::fromValue(Weak<Object>(value.value<Ref<Object>>()));
    if (value.typeId() != QMetaType::QVariantList) return value;
    QVariantList list = value.toList();
    for (QVariant& entry : list) entry = remembered(entry);
    return list;
}

QVariant recalled(const QVariant& value) {
    if (value.metaType() == QMetaType::fromType<Weak<Object>>()) return toVariant(value.value<Weak<Object>>());
    if (value.typeId() != QMetaType::QVariantList) return value;
    QVariantList list = value.toList();
    for (QVariant& entry : list) entry = recalled(entry);
    return list;
}

// Whether the change already says what the observer wants to know.
bool isTold(Observation::Step step, const PathNode::Place& place) {
    return step == Observation::Stored && place.isLeaf() && !place.isInList && !place.isDependency;
}

} // namespace

Observation::Observation(Object* root, const Object* observer, const QString& keyPath, ObserveOptions options,
                         ChangeHandler handler)
    : root_(root->weak_from_this()),
      observer_(observer ? observer->weak_from_this() : Weak<const Object>()),
      hasObserver_(observer),
      keyPath_(keyPath),
      names_(ObservedPath::keysOf(*root, keyPath)),
      options_(options),
      isDirect_(root->property(keyPath) && pathsAffecting(*root, keyPath).isEmpty()),
      handler_(std::move(handler)) {}

void Observation::start() {
    auto root = root_.lock();
    if (!root || (hasObserver_ && observer_.expired())) {
        qWarning("\"%s\" is not observed: objects observe from setup() on, not in constructors", qPrintable(keyPath_));
        return;
    }
    std::unique_lock lock(mutex_);
    ++callers_;
    lock.unlock();
    FirstException thrown;
    thrown.guard([&] {
        path_.begin(root, names_);
        Change change;
        if (options_ & (Initial | Old)) change.newValue = endValue();
        if (wantsOld() && !isDirect_) exchangeLast(change.newValue);
        if (options_ & Initial) call(change);
    });
    if (thrown) end();
    lock.lock();
    leave(lock);
    thrown.rethrow();
}

void Observation::end() {
    std::vector<Event> dropped; // freed outside the lock
    std::unique_lock lock(mutex_);
    if (hasEnded_.exchange(true)) return;
    dropped.swap(queue_);
    ++callers_;
    leave(lock);
    path_.end();
}

// ---- The queue

void Observation::enqueue(const Ref<PathNode>& node, Step step, const Change& change) {
    std::lock_guard lock(mutex_);
    if (!hasEnded_) queue_.emplace_back(std::this_thread::get_id(), node, step, change);
}

// A handler that writes comes here again, and so hears of its thread's changes in the order in which they were made.
void Observation::deliver() {
    const auto thread = std::this_thread::get_id();
    FirstException thrown;
    std::unique_lock lock(mutex_);
    ++callers_;
    for (;;) {
        const auto next = std::ranges::find(queue_, thread, &Event::thread);
        if (next == queue_.end()) break;
        {
            Event event = std::move(*next);
            queue_.erase(next);
            lock.unlock();
            thrown.guard([&] { process(event); });
        }
        lock.lock();
    }
    leave(lock);
    thrown.rethrow();
}

// Opens the lock. After the end, the last to leave frees the handler and what it holds.
void Observation::leave(std::unique_lock<BriefLock>& lock) {
    if (--callers_ > 0 || !hasEnded_) return lock.unlock();
    const auto handler = std::exchange(handler_, {});
    const auto last = std::exchange(last_, {});
    lock.unlock();
}

// ---- Events

void Observation::process(Event& event) {
    if (!event.node->isOnPath) return; // the path leads elsewhere by now
    Change& change = event.change;
    if (event.step == WillChange) {
        if (wantsOld()) exchangeLast(change.oldValue);
        change.isPrior = true;
        if (wantsPrior()) call(change);
        return;
    }
    if (event.step == ObjectGone) {
        if (root_.expired()) return end();
        event.node = event.node->place.parent.lock();
        if (!event.node) return;
    }
    if (isTold(event.step, event.node->place)) {
        if (wantsOld() && !isDirect_) exchangeLast(change.kind == Change::Setting ? change.newValue : endValue());
    } else {
        path_.valueChanged(event.node);
        change = {};
        change.newValue = endValue();
        if (wantsOld()) change.oldValue = recalled(exchangeLast(change.newValue));
    }
    call(change);
}

void Observation::call(Change& change) {
    const auto observer = observer_.lock();
    if (hasObserver_ && !observer) return end();
    if (!hasEnded_) handler_(change);
}

QVariant Observation::exchangeLast(const QVariant& value) {
    QVariant kept = remembered(value);
    std::lock_guard lock(mutex_);
    last_.swap(kept);
    return kept;
}

// The value at the end of the path; below a list, the list of its entries' values.
QVariant Observation::endValue() const {
    auto follow = [this](auto& follow, const QVariant& value, int level) -> QVariant {
        if (level == names_.size()) return value;
        if (value.typeId() == QMetaType::QVariantList) {
            QVariantList values = value.toList();
            for (QVariant& entry : values) entry = follow(follow, entry, level);
            return values;
        }
        auto object = value.value<Ref<Object>>();
        return object ? follow(follow, object->valueForKey(names_[level]), level + 1) : QVariant();
    };
    return follow(follow, toVariant(root_), 0);
}

// ---- The objects' tables

QStringList Observation::pathsAffecting(const Object& object, const QString& key) {
    return object.property(key) ? object.classTable().dependencies(key) : object.keyPathsAffecting(key);
}

void Observation::watch(Object& object, const Ref<PathNode>& node) {
    const QString& key = node->place.key();
    const PropertyBase* property = object.property(key);
    if (wantsPrior()) ++object.priorWatches_;
    std::lock_guard lock(object.mutex_);
    object.watchTable().watches.push_back({property, key, shared_from_this(), node});
}

void Observation::unwatch(Object& object, const PathNode& node) {
    if (wantsPrior()) --object.priorWatches_;
    std::lock_guard lock(object.mutex_);
    std::erase_if(object.watchTable().watches, [&](const auto& watch) { return watch.node.get() == &node; });
}

void Observation::announceChange(Object& object, const QString& key, const QVariant& before, const QVariant& now) {
    if (!object.watches_.load(std::memory_order_acquire)) return;
    Notices notices;
    {
        std::lock_guard lock(object.mutex_);
        for (auto& watch : object.watchTable().watches)
            if (watch.key == key) {
                watch.observation->enqueue(watch.node, Stored, {.newValue = now, .oldValue = before});
                notices.add(watch.observation);
            }
    }
    notices.deliver();
}

bool Observation::isObserved(const Object& object, const QString& key) {
    const WatchTable* table = object.watches_.load(std::memory_order_acquire);
    if (!table) return false;
    std::lock_guard lock(object.mutex_);
    return std::any_of(table->watches.begin(), table->watches.end(),
                       [&](const auto& watch) { return watch.key == key; });
}

} // namespace vela
