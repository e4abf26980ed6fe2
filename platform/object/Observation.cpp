#include "object/Observation.h"

#include "object/ClassTable.h"
#include "object/FirstException.h"
#include "object/Property.h"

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

// One key, when the object has one of that name, else the keys between the dots.
QStringList keysOf(const Object& object, const QString& keyPath) {
    return object.hasKey(keyPath) ? QStringList(keyPath) : keyPath.split('.');
}

} // namespace

Observation::Observation(Object* root, const Object* observer, const QString& keyPath, ObserveOptions options,
                         ChangeHandler handler)
    : root_(root->weak_from_this()),
      observer_(observer ? observer->weak_from_this() : Weak<const Object>()),
      hasObserver_(observer),
      keyPath_(keyPath),
      names_(keysOf(*root, keyPath)),
      options_(options),
      handler_(std::move(handler)) {}

void Observation::start() {
    auto root = root_.lock();
    if (!root || (hasObserver_ && observer_.expired())) {
        qWarning("\"%s\" is not observed: objects observe from setup() on, not in constructors", qPrintable(keyPath_));
        return;
    }
    {
        std::lock_guard lock(mutex_);
        worker_ = std::this_thread::get_id();
    }
    FirstException thrown;
    thrown.guard([&] {
        attach(root, {.path = names_});
        isDirect_ = nodes_.size() == 1 && names_.size() == 1 && root->property(keyPath_);
        Change change;
        if (options_ & (Initial | Old)) change.newValue = endValue();
        if (wantsOld() && !isDirect_) last_ = remembered(change.newValue);
        if (options_ & Initial) call(change);
    });
    {
        std::lock_guard lock(mutex_);
        worker_ = {};
        if (thrown) ended_ = true;
    }
    deliver();
    thrown.rethrow();
}

void Observation::end() {
    giveUp();
    deliver();
}

void Observation::giveUp() {
    std::lock_guard lock(mutex_);
    ended_ = true;
}

// ---- The queue

void Observation::enqueue(unsigned node, Step step, const Change& change) {
    std::lock_guard lock(mutex_);
    if (ended_) return;
    queue_.emplace_back(node, step, change);
    ++queued_;
}

Observation::Event Observation::takeEvent() {
    Event event = std::move(queue_[next_]);
    if (++next_ == queue_.size()) {
        queue_.clear();
        next_ = 0;
    }
    ++taken_;
    return event;
}

bool Observation::becomeWorker(std::unique_lock<BriefLock>& lock) {
    // Another thread is inside the handler and takes our events too. Give it a moment, so that callers find the
    // handlers done and no thread is kept busy by others for ever; but never wait for a call that may itself wait for
    // us.
    const uint64_t mine = queued_;
    auto settled = [&] { return worker_ == std::thread::id() || done_ >= mine; };
    if (!settled() && !isStuck_) {
        ++waiting_;
        if (!progress_.wait_for(lock, std::chrono::milliseconds(2), settled)) isStuck_ = true;
        --waiting_;
    }
    if (worker_ != std::thread::id()) return false;
    worker_ = std::this_thread::get_id();
    return true;
}

void Observation::stopWorking(std::unique_lock<BriefLock>& lock) {
    if (ended_) {
        lock.unlock();
        for (const Node& node : nodes_) detach(node);
        nodes_.clear();
        last_.clear();
        handler_ = {};
        lock.lock();
    }
    worker_ = {};
    if (waiting_ > 0) progress_.notify_all();
}

void Observation::deliver() {
    std::unique_lock lock(mutex_);
    const bool nested = worker_ == std::this_thread::get_id();
    if (!nested && !becomeWorker(lock)) return;
    const uint64_t ours = queued_;
    FirstException thrown;
    while (!ended_ && next_ < queue_.size()) {
        if (!nested && taken_ >= ours && waiting_ > 0) break; // the rest belongs to those who wait
        Event event = takeEvent();
        lock.unlock();
        thrown.guard([&] { process(event); });
        lock.lock();
        ++done_;
        isStuck_ = false;
        if (waiting_ > 0) progress_.notify_all();
    }
    if (!nested) stopWorking(lock);
    lock.unlock();
    thrown.rethrow();
}

// ---- Events

void Observation::process(Event& event) {
    const Node* node = find(event.node);
    if (!node) return; // the path leads elsewhere by now
    Change& change = event.change;
    if (event.step == WillChange) {
        if (wantsOld()) last_ = remembered(change.oldValue);
        change.isPrior = true;
        if (wantsPrior()) call(change);
        return;
    }
    if (event.step == ObjectGone) {
        node = find(node->parent);
        if (!node) return giveUp(); // it was the observed object itself
    }
    if (isTold(event, *node)) {
        if (wantsOld() && !isDirect_) last_ = remembered(change.kind == Change::Setting ? change.newValue : endValue());
    } else {
        for (unsigned changed = node->id; changed;) changed = relink(changed);
        change = {};
        change.newValue = endValue();
        if (wantsOld()) change.oldValue = recalled(std::exchange(last_, remembered(change.newValue)));
    }
    call(change);
}

// Whether the change already says what the observer wants to know.
bool Observation::isTold(const Event& event, const Node& node) const {
    return event.step == Stored && node.isLeaf() && !node.isInList && !node.dependent;
}

void Observation::call(Change& change) {
    const auto observer = observer_.lock();
    if (hasObserver_ && !observer) return giveUp();
    handler_(change);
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

// ---- The path

const Observation::Node* Observation::find(unsigned id) const {
    auto found = std::lower_bound(nodes_.begin(), nodes_.end(), id, [](const Node& n, unsigned i) { return n.id < i; });
    return found != nodes_.end() && found->id == id ? &*found : nullptr;
}

void Observation::attach(const Ref<Object>& object, Node node) {
    node.id = ++lastId_;
    node.object = object;
    nodes_.push_back(node);
    const PropertyBase* property = object->property(node.key());
    if (wantsPrior()) ++object->priorWatches_;
    {
        std::lock_guard lock(object->mutex_);
        object->watchTable().watches.push_back({property, node.key(), shared_from_this(), node.id});
    }
    for (const QString& path :
         property ? object->classTable().dependencies(node.key()) : object->keyPathsAffecting(node.key()))
        attach(object, {.path = keysOf(*object, path), .parent = node.id, .dependent = node.id});
    attachBelow(node);
}

void Observation::attachBelow(const Node& node) {
    const auto object = node.object.lock();
    if (node.isLeaf() || !object) return;
    Node next = node;
    ++next.level;
    next.parent = node.id;
    attachValue(object->valueForKey(node.key()), next);
}

void Observation::attachValue(const QVariant& value, const Node& node) {
    if (value.typeId() == QMetaType::QVariantList) {
        Node entryNode = node;
        entryNode.isInList = true;
        const QVariantList entries = value.toList();
        for (const QVariant& entry : entries) attachValue(entry, entryNode);
    } else if (auto object = value.value<Ref<Object>>()) {
        attach(object, node);
    }
}

// Follows the value of the node anew and answers which node depends on it.
unsigned Observation::relink(unsigned id) {
    const Node* found = find(id);
    if (!found) return 0; // a value that was read on the way has changed the path itself
    const Node node = *found;
    if (!node.isLeaf()) {
        detachBelow(id);
        attachBelow(node);
    }
    return node.dependent;
}

// Removes the nodes that the path leads to from here; what the node itself follows stays.
void Observation::detachBelow(unsigned id) {
    std::vector<unsigned> gone;
    std::vector<Node> removed;
    const auto isGone = [&](const Node& node) { // children come after their parents
        if (node.parent == id ? node.dependent == id : std::find(gone.begin(), gone.end(), node.parent) == gone.end())
            return false;
        gone.push_back(node.id);
        removed.push_back(node);
        return true;
    };
    nodes_.erase(std::remove_if(nodes_.begin(), nodes_.end(), isGone), nodes_.end());
    for (const Node& node : removed) detach(node);
}

void Observation::detach(const Node& node) {
    auto object = node.object.lock();
    if (!object) return;
    std::shared_ptr<Observation> dropped; // freed outside the lock
    {
        std::lock_guard lock(object->mutex_);
        auto& watches = object->watchTable().watches;
        auto found = std::find_if(watches.begin(), watches.end(), [&](const WatchTable::Watch& watch) {
            return watch.observation.get() == this && watch.node == node.id;
        });
        dropped = std::move(found->observation);
        watches.erase(found);
    }
    if (wantsPrior()) --object->priorWatches_;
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
