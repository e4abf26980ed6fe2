#pragma once

#include "platform/object/BriefLock.h"
#include "platform/object/Result.h"
#include "platform/object/Value.h"

#include <QList>
#include <atomic>
#include <functional>
#include <mutex>

namespace vela {

class Observation;
class PropertyBase;
struct WatchTable;
class ClassTable;

// What observers ask for beside the new value.
enum ObserveOption : unsigned { New = 1, Old = 2, Initial = 4, Prior = 8 };
using ObserveOptions = unsigned;

// What an observer is told. Which key path it is about, the observer knows itself.
struct Change {
    enum Kind { Setting = 1, Insertion = 2, Removal = 3, Replacement = 4 };

    Kind kind = Setting;
    bool isPrior = false; // the change is about to happen; only with the option Prior
    // The value at the end of the path, and with the option Old the one before. For insertions, removals and
    // replacements in a list: the entries concerned, at `indexes`.
    QVariant newValue, oldValue;
    QList<int> indexes;

    // The new value as that type; its default when it is of another kind or absent.
    template <typename T> T value() const { return fromVariant<T>(newValue).value_or(T()); }
    template <typename T> T old() const { return fromVariant<T>(oldValue).value_or(T()); }
};
using ChangeHandler = std::function<void(const Change&)>;

// Keeps an observation going. When the token goes no further call begins; one that is running on another thread may
// still finish.
class Token {
public:
    Token() = default;
    explicit Token(std::function<void()> end) : end_(std::move(end)) {}
    Token(Token&& other) noexcept : end_(std::exchange(other.end_, {})) {}
    Token& operator=(Token&& other) noexcept {
        if (this != &other) {
            reset();
            end_ = std::exchange(other.end_, {});
        }
        return *this;
    }
    ~Token() { reset(); }
    void reset() {
        if (auto end = std::exchange(end_, {})) end();
    }
    explicit operator bool() const { return bool(end_); }

private:
    std::function<void()> end_;
};

// The base of everything that is observed, undone, saved or set by name. Made by `make`, held by Ref. It belongs to no
// thread: properties are read and written from any, and observers are called on the thread that made the change.
//
// Two threads that write at once each call the handlers, and neither waits for the other. A handler may therefore run
// twice at the same time, and one that needs the value that stays reads the property. Object is never a virtual base.
class Object : public std::enable_shared_from_this<Object> {
public:
    Object();
    virtual ~Object();
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    // The name of the most derived class, without namespaces.
    QString className() const;
    // For logs: "<ClassName: 0x…>" unless a class knows better.
    virtual QString description() const;
    // "ClassName-0x….name": how queues, locks and threads of this object are called.
    QString instanceName(const QString& property = {}) const;

    // Calls the handler on every assignment to the end of the path, also of an equal value, and whenever an object on
    // the way comes, changes or goes. The path leads through objects, weak links, lists of objects (the value is then
    // the list of their values) and computed properties. The observer is held weakly and kept alive during a call.
    [[nodiscard]] Token observe(const Object* observer, const QString& keyPath, ObserveOptions options,
                                ChangeHandler handler);
    [[nodiscard]] Token observe(const Object* observer, const QString& keyPath, ChangeHandler handler) {
        return observe(observer, keyPath, New, std::move(handler));
    }
    // Without an observer the token alone decides.
    [[nodiscard]] Token observe(const QString& keyPath, ObserveOptions options, ChangeHandler handler);

    // By name. A key may contain dots; it is one name all the same.
    QVariant valueForKey(const QString& key) const;
    // False when there is no such key, it is read-only, or the value is of another kind. Then nothing has changed.
    bool setValueForKey(const QString& key, const QVariant& value);
    QVariant valueForKeyPath(const QString& keyPath) const;
    bool setValueForKeyPath(const QString& keyPath, const QVariant& value);
    virtual bool hasKey(const QString& key) const;
    QStringList keys() const;

    // Checks a value that someone wants to set by name, and may put a better one in its place.
    virtual Result<void> validateValueForKey(const QString& key, QVariant& value);
    // Called for keys that are no properties.
    virtual QVariant valueForUndefinedKey(const QString& key) const;
    virtual bool setValueForUndefinedKey(const QString& key, const QVariant& value);
    // Key paths whose changes change the key, for keys that are no Computed properties.
    virtual QStringList keyPathsAffecting(const QString& key) const;

    // Announces changes of a key by hand: before and after, in pairs.
    void willChangeValueForKey(const QString& key);
    void didChangeValueForKey(const QString& key);

protected:
    // Runs once, right after the constructor. Only from here on may an object observe, register or hand itself out.
    virtual void setup() {}

private:
    template <typename T, typename... Args> friend Ref<T> make(Args&&... args);
    friend class PropertyBase;
    friend class Observation;
    template <typename T> friend class Property;
    template <typename T> friend class ListProperty;

    void finishMaking();
    const ClassTable& classTable() const;
    PropertyBase* property(const QString& key) const;
    WatchTable& watchTable(); // under the mutex
    std::unique_lock<std::recursive_mutex> takeTurn();
    void announceWill(const QString& key, Change change);

    mutable BriefLock mutex_;
    ClassTable* const classTable_;
    std::atomic<WatchTable*> watches_{nullptr}; // made with the first observer, changed under the mutex
    std::atomic<int> priorWatches_{0};
    bool tellsClassTable_; // the first object of its class, under construction
};

namespace detail {
// Tells the next object that this thread constructs of which class it is going to be.
class Making {
public:
    explicit Making(ClassTable& table);
    ~Making();
    // Null when the object is not made by `make`.
    static ClassTable* takeTable();

private:
    ClassTable* table_;
    Making* const outer_;
};
ClassTable& classTable(const std::type_info& type);
} // namespace detail

// A class that must end on a certain thread has a static `dispose(Object*)`, which sees to that. Whoever drops the last
// reference may be on any: an observer, for one, is kept during a call.
template <typename T, typename... Args> Ref<T> make(Args&&... args) {
    static ClassTable& table = detail::classTable(typeid(T));
    detail::Making making(table);
    Ref<T> object;
    if constexpr (requires(T * ended) { T::dispose(ended); })
        object = Ref<T>(new T(std::forward<Args>(args)...), [](T* ended) { T::dispose(ended); });
    else
        object = std::make_shared<T>(std::forward<Args>(args)...);
    static_cast<Object&>(*object).finishMaking();
    return object;
}

template <typename T> Ref<T> refOf(T* object) {
    return object ? std::static_pointer_cast<T>(object->shared_from_this()) : nullptr;
}
template <typename T> Weak<T> weakOf(T* object) {
    return object ? std::static_pointer_cast<T>(object->weak_from_this().lock()) : nullptr;
}

} // namespace vela

Q_DECLARE_METATYPE(vela::Ref<vela::Object>)
