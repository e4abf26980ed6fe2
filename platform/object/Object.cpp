#include "platform/object/Object.h"

#include "platform/object/ClassTable.h"
#include "platform/object/Observation.h"
#include "platform/object/Property.h"

namespace vela {

namespace detail {

// The model keeps it where a thread reaches it without a call.
[[gnu::tls_model("initial-exec")]] static thread_local constinit Making* making = nullptr;

ClassTable& classTable(const std::type_info& type) {
    return ClassTable::of(type);
}

Making::Making(ClassTable& table) : table_(&table), outer_(std::exchange(making, this)) {}
Making::~Making() {
    making = outer_;
}
ClassTable* Making::takeTable() {
    return making ? std::exchange(making->table_, nullptr) : nullptr;
}

} // namespace detail

Object::Object()
    : classTable_(detail::Making::takeTable()), tellsClassTable_(classTable_ && !classTable_->isClosed()) {}

Object::~Object() {
    std::unique_ptr<WatchTable> table(watches_.load(std::memory_order_acquire));
    if (!table) return;
    // Paths that led here through a weak link end now.
    for (auto& watch : table->watches) {
        watch.observation->enqueue(watch.node, Observation::ObjectGone);
        try {
            watch.observation->deliver();
        } catch (...) {
            qWarning("An observer of \"%s\" threw while the object ended", qPrintable(watch.key));
        }
    }
}

void Object::finishMaking() {
    if (tellsClassTable_) classTable_->close();
    tellsClassTable_ = false;
    setup();
}

const ClassTable& Object::classTable() const {
    return classTable_ ? *classTable_ : ClassTable::of(typeid(*this));
}

PropertyBase* Object::property(const QString& key) const {
    const int distance = classTable().find(key);
    if (distance < 0) return nullptr;
    return reinterpret_cast<PropertyBase*>(reinterpret_cast<char*>(const_cast<Object*>(this)) + distance);
}

WatchTable& Object::watchTable() {
    auto* table = watches_.load(std::memory_order_relaxed);
    if (!table) watches_.store(table = new WatchTable, std::memory_order_release);
    return *table;
}

std::unique_lock<std::recursive_mutex> Object::takeTurn() {
    std::unique_lock lock(mutex_);
    auto& turn = watchTable().turn;
    lock.unlock();
    return std::unique_lock(turn);
}

QString Object::className() const {
    return classTable().className();
}

QString Object::description() const {
    return QStringLiteral("<%1: 0x%2>").arg(className()).arg(quintptr(this), 0, 16);
}

QString Object::instanceName(const QString& property) const {
    const QString name = QStringLiteral("%1-0x%2").arg(className()).arg(quintptr(this), 0, 16);
    return property.isEmpty() ? name : name + '.' + property;
}

Token Object::observe(const Object* observer, const QString& keyPath, ObserveOptions options, ChangeHandler handler) {
    auto observation = std::make_shared<Observation>(this, observer, keyPath, options, std::move(handler));
    observation->start();
    return Token([observation] { observation->end(); });
}

Token Object::observe(const QString& keyPath, ObserveOptions options, ChangeHandler handler) {
    return observe(nullptr, keyPath, options, std::move(handler));
}

QVariant Object::valueForKey(const QString& key) const {
    if (auto* found = property(key)) return found->variant();
    return valueForUndefinedKey(key);
}

bool Object::setValueForKey(const QString& key, const QVariant& value) {
    if (auto* found = property(key)) return found->setVariant(value);
    return setValueForUndefinedKey(key, value);
}

QVariant Object::valueForKeyPath(const QString& keyPath) const {
    const int dot = keyPath.indexOf('.');
    if (dot < 0 || hasKey(keyPath)) return valueForKey(keyPath);
    const QVariant first = valueForKey(keyPath.left(dot));
    const QString rest = keyPath.mid(dot + 1);
    if (first.typeId() == QMetaType::QVariantList) {
        QVariantList values = first.toList();
        for (QVariant& entry : values) {
            auto object = entry.value<Ref<Object>>();
            entry = object ? object->valueForKeyPath(rest) : QVariant();
        }
        return values;
    }
    auto object = first.value<Ref<Object>>();
    return object ? object->valueForKeyPath(rest) : QVariant();
}

bool Object::setValueForKeyPath(const QString& keyPath, const QVariant& value) {
    const int dot = keyPath.lastIndexOf('.');
    if (dot < 0 || hasKey(keyPath)) return setValueForKey(keyPath, value);
    auto object = valueForKeyPath(keyPath.left(dot)).value<Ref<Object>>();
    return object && object->setValueForKey(keyPath.mid(dot + 1), value);
}

bool Object::hasKey(const QString& key) const {
    return property(key);
}

QStringList Object::keys() const {
    return classTable().keys();
}

Result<void> Object::validateValueForKey(const QString&, QVariant&) {
    return {};
}

QVariant Object::valueForUndefinedKey(const QString&) const {
    return {};
}

bool Object::setValueForUndefinedKey(const QString&, const QVariant&) {
    return false;
}

QStringList Object::keyPathsAffecting(const QString&) const {
    return {};
}

void Object::willChangeValueForKey(const QString& key) {
    announceWill(key, {});
}

void Object::didChangeValueForKey(const QString& key) {
    if (!watches_.load(std::memory_order_acquire)) return;
    Notices notices;
    {
        std::lock_guard lock(mutex_);
        for (auto& watch : watchTable().watches)
            if (watch.key == key) {
                watch.observation->enqueue(watch.node, Observation::Changed);
                notices.add(watch.observation);
            }
    }
    notices.deliver();
}

void Object::announceWill(const QString& key, Change change) {
    if (!watches_.load(std::memory_order_acquire)) return;
    std::vector<WatchTable::Watch> watching;
    {
        std::lock_guard lock(mutex_);
        for (auto& watch : watchTable().watches)
            if (watch.key == key && (watch.observation->wantsPrior() || watch.observation->wantsOld()))
                watching.push_back(watch);
    }
    Notices notices;
    for (auto& watch : watching) {
        change.oldValue = watch.observation->wantsOld() ? watch.observation->endValue() : QVariant();
        watch.observation->enqueue(watch.node, Observation::WillChange, change);
        notices.add(watch.observation);
    }
    notices.deliver();
}

} // namespace vela
