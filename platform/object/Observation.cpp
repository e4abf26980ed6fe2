#include "object/Observation.h"

#include "object/Property.h"

#include <algorithm>

namespace vela {

Observation::Observation(Object* root, const Object* observer, const QString& keyPath, ObserveOptions options,
                         ChangeHandler handler)
    : root_(root->weak_from_this()),
      observer_(observer ? std::const_pointer_cast<Object>(observer->weak_from_this().lock()) : nullptr),
      hasObserver_(observer),
      keyPath_(keyPath),
      names_(root->hasKey(keyPath) ? QStringList(keyPath) : keyPath.split('.')),
      options_(options),
      handler_(std::move(handler)) {}

void Observation::start() {
    auto root = root_.lock();
    Q_ASSERT_X(root, "Object::observe", "objects are observed from setup() on, not in constructors");
    if (!root) return;
    {
        std::lock_guard lock(mutex_);
        worker_ = std::this_thread::get_id();
    }
    attach(root, 0, 0);
    isSimple_ = names_.size() == 1 && nodes_.front().dependencies.empty();
    if (options_ & Initial) {
        Change change;
        change.newValue = endValue();
        if (wantsOld()) last_ = change.newValue;
        call(std::move(change));
    } else if (wantsOld() && !isSimple_) {
        last_ = endValue();
    }
    {
        std::lock_guard lock(mutex_);
        worker_ = {};
        if (waiting_ > 0) progress_.notify_all();
    }
    deliver();
}

void Observation::end() {
    {
        std::lock_guard lock(mutex_);
        ended_ = true;
    }
    deliver();
}

void Observation::enqueue(Event event) {
    std::lock_guard lock(mutex_);
    if (ended_) return;
    queue_.push_back(std::move(event));
    ++queued_;
}

bool Observation::becomeWorker(std::unique_lock<std::mutex>& lock) {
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

void Observation::deliver() {
    std::unique_lock lock(mutex_);
    const bool nested = worker_ == std::this_thread::get_id();
    if (!nested && !becomeWorker(lock)) return;
    const uint64_t ours = queued_;
    std::exception_ptr thrown;
    while (!ended_ && next_ < queue_.size()) {
        if (!nested && taken_ >= ours && waiting_ > 0) break; // the rest belongs to those who wait
        Event event = std::move(queue_[next_]);
        if (++next_ == queue_.size()) {
            queue_.clear();
            next_ = 0;
        }
        ++taken_;
        lock.unlock();
        try {
            process(event);
        } catch (...) {
            if (!thrown) thrown = std::current_exception();
        }
        lock.lock();
        ++done_;
        isStuck_ = false;
        if (waiting_ > 0) progress_.notify_all();
    }
    if (!nested) {
        if (ended_) {
            lock.unlock();
            clear();
            lock.lock();
        }
        worker_ = {};
        if (waiting_ > 0) progress_.notify_all();
    }
    lock.unlock();
    if (thrown) std::rethrow_exception(thrown);
}

void Observation::clear() {
    for (Node& node : nodes_) detach(node);
    nodes_.clear();
    last_.clear();
    handler_ = {};
}

Observation::Node* Observation::find(unsigned id) {
    auto found = std::lower_bound(nodes_.begin(), nodes_.end(), id, [](const Node& n, unsigned i) { return n.id < i; });
    return found != nodes_.end() && found->id == id ? &*found : nullptr;
}

void Observation::attach(const Ref<Object>& object, int level, unsigned parent) {
    const unsigned id = ++lastId_;
    const QString& name = names_[level];
    const bool leaf = level == int(names_.size()) - 1;
    {
        std::lock_guard lock(object->mutex_);
        auto* table = object->watches_.load(std::memory_order_relaxed);
        if (!table) object->watches_.store(table = new WatchTable, std::memory_order_release);
        table->watches.push_back({name.toLatin1(), shared_from_this(), id, leaf});
        table->wantingOld += wantsOld();
    }
    if (wantsPrior()) ++object->priorWatches_;
    nodes_.push_back({id, parent, level, object, {}});

    QStringList affecting;
    if (auto* property = object->property(name))
        affecting = property->dependencies();
    else
        affecting = object->keyPathsAffecting(name);
    if (!affecting.isEmpty()) {
        std::vector<Token> tokens;
        for (const QString& path : affecting)
            tokens.push_back(
                object->observe(path, New | (options_ & Prior), [weak = weak_from_this(), id](const Change& change) {
                    if (auto self = weak.lock()) {
                        self->enqueue({id, change.isPrior ? Event::WillChange : Event::Changed});
                        self->deliver();
                    }
                }));
        find(id)->dependencies = std::move(tokens);
    }
    if (!leaf) attachValue(object->valueForKey(name), level + 1, id);
}

void Observation::attachValue(const QVariant& value, int level, unsigned parent) {
    if (value.typeId() == QMetaType::QVariantList) {
        for (const QVariant& entry : value.toList()) attachValue(entry, level, parent);
    } else if (auto object = value.value<Ref<Object>>()) {
        attach(object, level, parent);
    }
}

void Observation::detach(Node& node) {
    node.dependencies.clear();
    auto object = node.object.lock();
    if (!object) return;
    std::vector<std::shared_ptr<Observation>> dropped; // freed outside the lock
    {
        std::lock_guard lock(object->mutex_);
        auto* table = object->watches_.load(std::memory_order_relaxed);
        if (!table) return;
        auto& watches = table->watches;
        for (auto watch = watches.begin(); watch != watches.end(); ++watch) {
            if (watch->observation.get() != this || watch->node != node.id) continue;
            dropped.push_back(std::move(watch->observation));
            watches.erase(watch);
            table->wantingOld -= wantsOld();
            break;
        }
    }
    if (wantsPrior()) --object->priorWatches_;
}

void Observation::detachBelow(unsigned id) {
    // Children come after their parents.
    std::vector<unsigned> gone{id};
    std::vector<Node> removed;
    for (auto node = nodes_.begin(); node != nodes_.end();) {
        if (std::find(gone.begin(), gone.end(), node->parent) != gone.end()) {
            gone.push_back(node->id);
            removed.push_back(std::move(*node));
            node = nodes_.erase(node);
        } else {
            ++node;
        }
    }
    for (Node& node : removed) detach(node);
}

// The value at the end of the path; below a list, the list of its entries' values.
QVariant Observation::endValue() const {
    auto follow = [this](auto& follow, const QVariant& value, int level) -> QVariant {
        if (level == names_.size()) return value;
        if (value.typeId() == QMetaType::QVariantList) {
            QVariantList result;
            for (const QVariant& entry : value.toList()) result.append(follow(follow, entry, level));
            return result;
        }
        auto object = value.value<Ref<Object>>();
        return object ? follow(follow, object->valueForKey(names_[level]), level + 1) : QVariant();
    };
    auto root = root_.lock();
    return root ? follow(follow, QVariant::fromValue(root), 0) : QVariant();
}

void Observation::relink(const Node& node) {
    if (isLeaf(node)) return;
    const int level = node.level;
    const unsigned id = node.id;
    auto object = node.object.lock();
    detachBelow(id);
    if (object) attachValue(object->valueForKey(names_[level]), level + 1, id);
}

void Observation::process(Event& event) {
    const Node* node = find(event.node);
    if (!node) return; // the path leads elsewhere by now
    switch (event.step) {
    case Event::Remember:
        last_ = std::move(event.before);
        return;
    case Event::WillChange: {
        Change change;
        change.kind = event.kind;
        change.indexes = std::move(event.indexes);
        change.isPrior = true;
        if (wantsOld()) change.oldValue = endValue();
        return call(std::move(change));
    }
    case Event::ObjectGone:
        node = find(node->parent);
        if (!node) return; // it was the observed object itself
        event = {node->id};
        break;
    default:
        break;
    }
    processChange(event, *node);
}

void Observation::processChange(Event& event, const Node& node) {
    Change change;
    // In a chain of single objects the event tells all; below a list the value is that of the whole list.
    const bool told =
        event.step == Event::ChangedTo &&
        (isSimple_ || (isLeaf(node) && node.dependencies.empty() && nodes_.size() == size_t(names_.size())));
    if (told) {
        change.kind = event.kind;
        change.indexes = std::move(event.indexes);
        change.newValue = std::move(event.now);
        if (wantsOld()) {
            change.oldValue = std::move(event.before);
            if (!isSimple_) last_ = event.kind == Change::Setting ? change.newValue : endValue();
        }
    } else {
        relink(node);
        change.newValue = endValue();
        if (wantsOld()) change.oldValue = std::exchange(last_, change.newValue);
    }
    call(std::move(change));
}

void Observation::call(Change change) {
    change.keyPath = keyPath_;
    change.object = root_.lock();
    if (!hasObserver_) {
        handler_(change);
    } else if (auto observer = observer_.lock()) {
        handler_(change);
    } else {
        std::lock_guard lock(mutex_);
        ended_ = true;
    }
}

// ---- Notices

Notices::~Notices() = default;

void Notices::queue(const std::shared_ptr<Observation>& observation) {
    if (count_ < int(first_.size()))
        first_[count_] = observation;
    else
        rest_.push_back(observation);
    ++count_;
}

void Notices::add(Object& object, const char* key, Change::Kind kind, QVariant before, QVariant now,
                  QList<int> indexes) {
    for (auto& watch : object.watches_.load(std::memory_order_relaxed)->watches) {
        if (std::strcmp(watch.key.constData(), key) != 0) continue;
        watch.observation->enqueue({watch.node, Observation::Event::ChangedTo, kind, before, now, indexes});
        queue(watch.observation);
    }
}

void Notices::deliver() {
    for (int i = 0; i < count_; ++i) (i < int(first_.size()) ? first_[i] : rest_[i - first_.size()])->deliver();
}

bool PropertyBase::wantsOld(const WatchTable& watches) {
    return watches.wantingOld > 0;
}

void PropertyBase::tellPrior(Change::Kind kind, const QList<int>& indexes) {
    Notices notices;
    {
        std::lock_guard lock(owner_->mutex_);
        auto* table = owner_->watches_.load(std::memory_order_relaxed);
        if (!table) return;
        for (auto& watch : table->watches) {
            if (!watch.observation->wantsPrior() || std::strcmp(watch.key.constData(), name_) != 0) continue;
            watch.observation->enqueue({watch.node, Observation::Event::WillChange, kind, {}, {}, indexes});
            notices.queue(watch.observation);
        }
    }
    notices.deliver();
}

} // namespace vela
