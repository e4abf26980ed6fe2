#pragma once

#include "platform/object/Object.h"

#include <QVarLengthArray>

namespace vela {

// The calls that changes owe, gathered under the object's lock and made outside of it.
class Notices {
public:
    Notices() = default;
    Notices(const Notices&) = delete;
    // Makes the calls that are left, should an exception have come in between.
    ~Notices();

    void add(const std::shared_ptr<Observation>& observation) { owed_.append(observation); }
    // All observers are called, also when one of them throws.
    void deliver();

private:
    QVarLengthArray<std::shared_ptr<Observation>, 4> owed_;
    int next_ = 0;
};

// What all properties of an object have in common: the name, and the value as it travels by name. Only a direct member
// of an object may be one: a class remembers for all its objects where they lie.
class PropertyBase {
public:
    QString name() const;
    virtual QVariant variant() const = 0;
    // False when the value is of another kind or the property is read-only.
    virtual bool setVariant(const QVariant& value) = 0;

    PropertyBase(const PropertyBase&) = delete;
    PropertyBase& operator=(const PropertyBase&) = delete;

protected:
    explicit PropertyBase(Object* owner) : owner_(owner) {}
    // To be called by each constructor, at its end. `from` are the key paths that the value follows.
    void setName(const char* name, std::initializer_list<const char*> from = {}) const {
        if (owner_->tellsClassTable_) [[unlikely]]
            tellClassTable(name, from);
    }
    ~PropertyBase() = default;

    bool hasPriorObservers() const { return owner_->priorWatches_.load(std::memory_order_relaxed) > 0; }
    // Tells those who asked to hear of changes beforehand.
    void announcePrior(Change::Kind kind = Change::Setting, const QList<int>& indexes = {}) const;

    // What the observers of this property ask for, 0 without any. For this and the next, hold the owner's mutex.
    ObserveOptions observed() const { return owner_->watches_.load(std::memory_order_relaxed) ? askedFor() : 0; }
    void note(const Change& change, Notices& notices) const;

    Object* const owner_;

private:
    friend class Object;
    ObserveOptions askedFor() const;
    void tellClassTable(const char* name, std::initializer_list<const char*> from) const;
    int distance() const { return int(reinterpret_cast<const char*>(this) - reinterpret_cast<const char*>(owner_)); }
};

// A value that others observe, undo, save or set by name.
//
//     Property<double> volume{this, "volume", 1.0, &Mix::clipVolume};
//
// A member `T clip(T)` answers the value to store; writers take turns in it, so it may drive a unit in step with the
// value, but must not wait for other threads. A member `void changed()` runs after each store, before the observers.
template <typename T> class Property final : public PropertyBase {
    static constexpr bool isAtomic = [] {
        if constexpr (std::is_trivially_copyable_v<T>)
            return std::atomic<T>::is_always_lock_free;
        else
            return false;
    }();

public:
    Property(Object* owner, const char* name, T value = T()) : PropertyBase(owner), value_(std::move(value)) {
        setName(name);
    }
    template <typename Owner>
    Property(Owner* owner, const char* name, T value, T (Owner::*admit)(T))
        : PropertyBase(owner),
          value_(std::move(value)),
          hook_(sharedHook<Owner>({.admit = static_cast<T (Object::*)(T)>(admit)})) {
        setName(name);
    }
    template <typename Owner>
    Property(Owner* owner, const char* name, T value, void (Owner::*stored)())
        : PropertyBase(owner),
          value_(std::move(value)),
          hook_(sharedHook<Owner>({.stored = static_cast<void (Object::*)()>(stored)})) {
        setName(name);
    }

    // The value, whole, from any thread; without a lock when it fits a machine word.
    T operator()() const {
        if constexpr (isAtomic)
            return value_.load(std::memory_order_acquire);
        else {
            std::lock_guard lock(owner_->mutex_);
            return value_;
        }
    }
    operator T() const { return (*this)(); }
    T operator->() const requires IsRef<T> { return (*this)(); }

    // Observers run before this returns.
    void set(T value) {
        Notices notices;
        set(std::move(value), notices);
        notices.deliver();
    }
    // Leaves it to the caller to deliver the notices, so that several properties change as one.
    void set(T value, Notices& notices) {
        if (hasPriorObservers()) [[unlikely]]
            announcePrior();
        if (hook_) [[unlikely]]
            setHooked(value, notices);
        else
            store(value, notices);
    }
    void operator=(T value) { set(std::move(value)); }
    void operator=(const Property& other) { set(other()); }
    // Stores without telling anybody, and without the hook.
    void storeSilently(T value) {
        std::lock_guard lock(owner_->mutex_);
        swap(value);
    }

    [[nodiscard]] Token observe(const Object* observer, std::function<void(const T&)> handler,
                                ObserveOptions options = New) const {
        return owner_->observe(observer, name(), options, [handler = std::move(handler)](const Change& change) {
            handler(change.isPrior ? change.old<T>() : change.value<T>());
        });
    }

    QVariant variant() const override { return toVariant((*this)()); }
    bool setVariant(const QVariant& value) override {
        auto typed = fromVariant<T>(value);
        if (typed) set(std::move(*typed));
        return typed.has_value();
    }

private:
    struct Hook {
        T (Object::*admit)(T) = nullptr;
        void (Object::*stored)() = nullptr;
        bool operator==(const Hook&) const = default;
    };

    // A hook is the same for all objects of a class, so it is kept once and for good.
    template <typename Owner> static const Hook* sharedHook(const Hook& hook) {
        struct Kept {
            Hook hook;
            const Kept* next;
        };
        static std::atomic<const Kept*> latest = nullptr;
        for (auto* kept = latest.load(std::memory_order_acquire); kept; kept = kept->next)
            if (kept->hook == hook) return &kept->hook;
        auto* added = new Kept{hook, latest.load(std::memory_order_relaxed)};
        while (!latest.compare_exchange_weak(added->next, added, std::memory_order_release)) {
        }
        return &added->hook;
    }

    void setHooked(T& value, Notices& notices) {
        if (hook_->admit) {
            auto turn = owner_->takeTurn();
            value = (owner_->*hook_->admit)(std::move(value));
            store(value, notices);
        } else {
            store(value, notices);
            (owner_->*hook_->stored)();
        }
    }
    // Leaves the earlier value in `value`, so that it is freed outside the lock.
    void store(T& value, Notices& notices) {
        std::unique_lock lock(owner_->mutex_);
        const ObserveOptions asked = observed();
        if (!asked) return swap(value);
        Change change;
        if (asked & Old) change.oldValue = toVariant(stored());
        change.newValue = toVariant(value);
        swap(value);
        note(change, notices);
        lock.unlock(); // first, since the change may hold the last reference to an object
    }
    T stored() const {
        if constexpr (isAtomic)
            return value_.load(std::memory_order_relaxed);
        else
            return value_;
    }
    void swap(T& value) {
        if constexpr (isAtomic) {
            const T before = stored();
            value_.store(value, std::memory_order_release);
            value = before;
        } else {
            std::swap(value_, value);
        }
    }

    std::conditional_t<isAtomic, std::atomic<T>, T> value_;
    const Hook* const hook_ = nullptr;
};

// An ordered list whose observers learn what came, went or was exchanged, and where. Reading gives an immutable copy
// that shares its memory.
template <typename T> class ListProperty final : public PropertyBase {
public:
    ListProperty(Object* owner, const char* name, QList<T> value = {}) : PropertyBase(owner), value_(std::move(value)) {
        setName(name);
    }

    // Constant, so that a loop over it does not copy the entries.
    const QList<T> operator()() const {
        std::lock_guard lock(owner_->mutex_);
        return value_;
    }
    operator QList<T>() const { return (*this)(); }
    int size() const { return int((*this)().size()); }
    bool isEmpty() const { return size() == 0; }
    bool contains(const T& entry) const { return (*this)().contains(entry); }
    int indexOf(const T& entry) const { return int((*this)().indexOf(entry)); }
    T at(int index) const { return (*this)().at(index); }

    void set(QList<T> value) {
        Notices notices;
        set(std::move(value), notices);
        notices.deliver();
    }
    // Leaves it to the caller to deliver the notices, so that several properties change as one.
    void set(QList<T> value, Notices& notices) {
        if (hasPriorObservers()) announcePrior();
        std::unique_lock lock(owner_->mutex_);
        std::swap(value_, value);
        const ObserveOptions asked = observed();
        if (!asked) return;
        Change change;
        if (asked & Old) change.oldValue = toVariant(value);
        change.newValue = toVariant(value_);
        note(change, notices);
        lock.unlock(); // first, since the change may hold the last reference to an object
    }
    void operator=(QList<T> value) { set(std::move(value)); }
    void operator=(const ListProperty& other) { set(other()); }
    void append(const T& entry) { insert(-1, entry); }
    // An index beyond the end, or negative, appends.
    void insert(int index, const T& entry) {
        edit(Change::Insertion, &entry,
             [index](const QList<T>& list) { return index < 0 || index > list.size() ? int(list.size()) : index; });
    }
    // False, and nothing happens, without such an entry; so for the next two.
    bool removeAt(int index) { return edit(Change::Removal, nullptr, existing(index)); }
    bool removeOne(const T& entry) {
        return edit(Change::Removal, nullptr, [&](const QList<T>& list) { return int(list.indexOf(entry)); });
    }
    bool replace(int index, const T& entry) { return edit(Change::Replacement, &entry, existing(index)); }
    void clear() { set({}); }

    [[nodiscard]] Token observe(const Object* observer, ChangeHandler handler, ObserveOptions options = New) const {
        return owner_->observe(observer, name(), options, std::move(handler));
    }

    QVariant variant() const override { return toVariant((*this)()); }
    bool setVariant(const QVariant& value) override {
        auto list = value.isValid() ? fromVariant<QList<T>>(value) : QList<T>();
        if (list) set(std::move(*list));
        return list.has_value();
    }

private:
    static auto existing(int index) {
        return [index](const QList<T>& list) { return index < list.size() ? index : -1; };
    }

    // Changes the place that `find` answers, if any, and tells which entry went and came.
    template <typename F> bool edit(Change::Kind kind, const T* entry, F&& find) {
        if (hasPriorObservers()) {
            const int at = find((*this)());
            if (at < 0) return false;
            announcePrior(kind, {at});
        }
        Notices notices;
        T before{}; // freed outside the lock, as is the change
        Change change;
        change.kind = kind;
        {
            std::lock_guard lock(owner_->mutex_);
            const int at = find(value_);
            if (at < 0) return false;
            if (kind == Change::Insertion)
                value_.insert(at, *entry);
            else if (kind == Change::Removal)
                before = value_.takeAt(at);
            else
                before = std::exchange(value_[at], *entry);
            if (observed()) {
                change.indexes = {at};
                if (kind != Change::Insertion) change.oldValue = QVariantList{toVariant(before)};
                if (kind != Change::Removal) change.newValue = QVariantList{toVariant(*entry)};
                note(change, notices);
            }
        }
        notices.deliver();
        return true;
    }

    QList<T> value_;
};

// A read-only value that follows others. Its observers are told whenever one of the key paths changes.
template <typename T> class Computed final : public PropertyBase {
public:
    Computed(Object* owner, const char* name, std::initializer_list<const char*> from, std::function<T()> value)
        : PropertyBase(owner), compute_(std::move(value)) {
        setName(name, from);
    }

    T operator()() const { return compute_(); }
    operator T() const { return compute_(); }
    [[nodiscard]] Token observe(const Object* observer, std::function<void(const T&)> handler,
                                ObserveOptions options = New) const {
        return owner_->observe(observer, name(), options,
                               [handler = std::move(handler)](const Change& change) { handler(change.value<T>()); });
    }

    QVariant variant() const override { return toVariant(compute_()); }
    bool setVariant(const QVariant&) override { return false; }

private:
    std::function<T()> compute_;
};

} // namespace vela
