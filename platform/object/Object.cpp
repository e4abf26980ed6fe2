#include "object/Object.h"

#include "object/Observation.h"
#include "object/Property.h"

#include <QHash>
#include <cxxabi.h>
#include <typeindex>
#include <unordered_map>

namespace vela {

// Where a class keeps its properties: made once, from the first object that is asked by name.
struct ClassTable {
    QString name;
    QStringList keys;
    QHash<QString, ptrdiff_t> offsets;

    explicit ClassTable(const Object& object) {
        int status = 0;
        std::unique_ptr<char, void (*)(void*)> demangled(
            abi::__cxa_demangle(typeid(object).name(), nullptr, nullptr, &status), std::free);
        name = QString::fromLatin1(status == 0 ? demangled.get() : typeid(object).name());
        // Nothing before the last "::" that stands outside of template arguments.
        const int arguments = name.indexOf('<');
        const int scope = name.lastIndexOf(QLatin1String("::"), arguments < 0 ? -1 : arguments - name.size());
        if (scope >= 0) name = name.mid(scope + 2);
        for (auto* property = object.properties_; property; property = property->previous_) {
            const QString key = QString::fromLatin1(property->name());
            if (offsets.contains(key)) continue; // hidden by the derived class
            offsets.insert(key, reinterpret_cast<const char*>(property) - reinterpret_cast<const char*>(&object));
            keys.prepend(key);
        }
    }
};

Object::Object() = default;

Object::~Object() {
    std::unique_ptr<WatchTable> table(watches_.load(std::memory_order_acquire));
    if (!table) return;
    // Paths that led here through a weak link end now.
    for (auto& watch : table->watches) {
        watch.observation->enqueue({watch.node, Observation::Event::ObjectGone});
        try {
            watch.observation->deliver();
        } catch (...) {
            // Whoever let the object go can't answer for its observers.
        }
    }
}

const ClassTable& Object::classTable() const {
    if (auto* known = classTable_.load(std::memory_order_acquire)) return *known;
    static std::mutex mutex;
    static auto& tables = *new std::unordered_map<std::type_index, std::unique_ptr<ClassTable>>;
    std::lock_guard lock(mutex);
    auto& table = tables[typeid(*this)];
    if (!table) table = std::make_unique<ClassTable>(*this);
    if (isMade_) classTable_.store(table.get(), std::memory_order_release); // in a constructor it is another class yet
    return *table;
}

PropertyBase* Object::property(const QString& key) const {
    const auto& offsets = classTable().offsets;
    auto found = offsets.constFind(key);
    if (found == offsets.constEnd()) return nullptr;
    return reinterpret_cast<PropertyBase*>(reinterpret_cast<char*>(const_cast<Object*>(this)) + *found);
}

std::unique_lock<std::recursive_mutex> Object::takeTurn() {
    WatchTable* table;
    {
        std::lock_guard lock(mutex_);
        table = watches_.load(std::memory_order_relaxed);
        if (!table) watches_.store(table = new WatchTable, std::memory_order_release);
    }
    return std::unique_lock(table->turn);
}

QString Object::className() const {
    return classTable().name;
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
        QVariantList result;
        for (const QVariant& entry : first.toList())
            if (auto object = entry.value<Ref<Object>>()) result.append(object->valueForKeyPath(rest));
        return result;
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
    return classTable().offsets.contains(key);
}

QStringList Object::keys() const {
    return classTable().keys;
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
    announce(key, true);
}

void Object::didChangeValueForKey(const QString& key) {
    announce(key, false);
}

void Object::announce(const QString& key, bool before) {
    using Event = Observation::Event;
    const QByteArray name = key.toLatin1();
    std::vector<std::pair<std::shared_ptr<Observation>, unsigned>> watching;
    {
        std::lock_guard lock(mutex_);
        if (auto* table = watches_.load(std::memory_order_relaxed))
            for (auto& watch : table->watches)
                if (watch.key == name) watching.emplace_back(watch.observation, watch.node);
    }
    for (auto& [observation, node] : watching) {
        if (!before)
            observation->enqueue({node});
        else if (observation->wantsPrior())
            observation->enqueue({node, Event::WillChange});
        if (before && observation->wantsOld())
            observation->enqueue({node, Event::Remember, Change::Setting, observation->endValue()});
    }
    for (auto& [observation, node] : watching) observation->deliver();
}

} // namespace vela
