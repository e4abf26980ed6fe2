#pragma once

#include "object/Object.h"

#include <array>

namespace vela {

// The calls that a change owes, gathered under the object's lock and made outside of it.
class Notices {
public:
    Notices() = default;
    Notices(const Notices&) = delete;
    ~Notices();

    // Call with the object's mutex held, right after storing.
    void add(Object& object, const char* key, Change::Kind kind, QVariant before, QVariant now,
             QList<int> indexes = {});
    void queue(const std::shared_ptr<Observation>& observation);
    void deliver();

private:
    std::array<std::shared_ptr<Observation>, 3> first_;
    std::vector<std::shared_ptr<Observation>> rest_;
    int count_ = 0;
};

// What all properties of an object have in common: the name, and the value as it travels by name.
class PropertyBase {
public:
    const char* name() const { return name_; }
    virtual QVariant variant() const = 0;
    // False when the value is of another kind or the property is read-only.
    virtual bool setVariant(const QVariant& value) = 0;
    virtual QStringList dependencies() const { return {}; }

    PropertyBase(const PropertyBase&) = delete;
    PropertyBase& operator=(const PropertyBase&) = delete;

protected:
    PropertyBase(Object* owner, const char* name) : owner_(owner), name_(name), previous_(owner->properties_) {
        owner->properties_ = this;
    }
    ~PropertyBase() = default;

    // Tells those who asked to hear of changes beforehand. Costs one load when nobody did.
    void announcePrior(Change::Kind kind = Change::Setting, const QList<int>& indexes = {}) {
        if (owner_->priorWatches_.load(std::memory_order_relaxed)) tellPrior(kind, indexes);
    }
    static bool wantsOld(const WatchTable& watches);

    Object* const owner_;
    const char* const name_;

private:
    friend class Object;
    friend struct ClassTable;
    void tellPrior(Change::Kind kind, const QList<int>& indexes);
    PropertyBase* const previous_;
};

// A value that others observe, undo, save or set by name.
//
//     Property<double> volume{this, "volume", 1.0, &Mix::clipVolume};
//
// A member `T clip(T)` answers the value to store; writers take turns in it, so it may drive a unit in step with the
// value, but must not wait for other threads. A member `void changed()` runs after each store, before the observers.
template <typename T> class Property final : public PropertyBase {
    static constexpr bool isAtomic = std::is_trivially_copyable_v<T> && sizeof(T) <= 8;

public:
    Property(Object* owner, const char* name, T value = T()) : PropertyBase(owner, name), value_(std::move(value)) {}
    template <typename Owner>
    Property(Owner* owner, const char* name, T value, T (Owner::*admit)(T))
        : PropertyBase(owner, name),
          value_(std::move(value)),
          hook_(new Hook{[admit](Object* o, T v) { return (static_cast<Owner*>(o)->*admit)(std::move(v)); }, {}}) {}
    template <typename Owner>
    Property(Owner* owner, const char* name, T value, void (Owner::*stored)())
        : PropertyBase(owner, name),
          value_(std::move(value)),
          hook_(new Hook{{}, [stored](Object* o) { (static_cast<Owner*>(o)->*stored)(); }}) {}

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
        announcePrior();
        if (hook_) [[unlikely]]
            setHooked(value, notices);
        else
            store(value, notices);
    }
    T operator=(T value) {
        set(value);
        return value;
    }
    // Stores without telling anybody, and without the hook.
    void storeSilently(T value) {
        std::lock_guard lock(owner_->mutex_);
        swap(value);
    }

    [[nodiscard]] Token observe(const Object* observer, std::function<void(const T&)> handler,
                                ObserveOptions options = New) const {
        return owner_->observe(observer, QString::fromLatin1(name_), options,
                               [handler = std::move(handler)](const Change& change) {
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
        std::function<T(Object*, T)> admit;
        std::function<void(Object*)> stored;
    };

    void setHooked(T& value, Notices& notices) {
        if (hook_->admit) {
            auto turn = owner_->takeTurn();
            value = hook_->admit(owner_, std::move(value));
            store(value, notices);
        } else {
            store(value, notices);
            hook_->stored(owner_);
        }
    }
    // Leaves the earlier value in `value`, so that it is freed outside the lock.
    void store(T& value, Notices& notices) {
        std::lock_guard lock(owner_->mutex_);
        if (auto* watches = owner_->watches_.load(std::memory_order_relaxed)) [[unlikely]] {
            QVariant old = wantsOld(*watches) ? toVariant(stored()) : QVariant();
            QVariant now = toVariant(value);
            swap(value);
            notices.add(*owner_, name_, Change::Setting, std::move(old), std::move(now));
        } else {
            swap(value);
        }
    }
    T stored() const {
        if constexpr (isAtomic)
            return value_.load(std::memory_order_relaxed);
        else
            return value_;
    }
    void swap(T& value) {
        if constexpr (isAtomic)
            value = value_.exchange(value, std::memory_order_acq_rel);
        else
            std::swap(value_, value);
    }

    std::conditional_t<isAtomic, std::atomic<T>, T> value_;
    std::unique_ptr<Hook> hook_;
};

// An ordered list whose observers learn what came, went or was exchanged, and where. Reading gives an immutable copy
// that shares its memory.
template <typename T> class ListProperty final : public PropertyBase {
public:
    ListProperty(Object* owner, const char* name, QList<T> value = {})
        : PropertyBase(owner, name), value_(std::move(value)) {}

    QList<T> operator()() const {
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
        announcePrior();
        std::lock_guard lock(owner_->mutex_);
        std::swap(value_, value);
        if (auto* watches = owner_->watches_.load(std::memory_order_relaxed))
            notices.add(*owner_, name_, Change::Setting, wantsOld(*watches) ? toVariant(value) : QVariant(),
                        toVariant(value_));
    }
    QList<T> operator=(QList<T> value) {
        set(value);
        return value;
    }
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
        return owner_->observe(observer, QString::fromLatin1(name_), options, std::move(handler));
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
        if (owner_->priorWatches_.load(std::memory_order_relaxed)) {
            const int at = find((*this)());
            if (at < 0) return false;
            announcePrior(kind, {at});
        }
        Notices notices;
        T before{}; // freed outside the lock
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
            if (owner_->watches_.load(std::memory_order_relaxed)) {
                const auto one = [](const T& value) { return QVariantList{toVariant(value)}; };
                notices.add(*owner_, name_, kind, kind == Change::Insertion ? QVariantList() : one(before),
                            entry ? one(*entry) : QVariantList(), {at});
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
        : PropertyBase(owner, name), compute_(std::move(value)) {
        Q_ASSERT(from.size() <= from_.size());
        std::copy(from.begin(), from.end(), from_.begin());
    }

    T operator()() const { return compute_(); }
    operator T() const { return compute_(); }
    [[nodiscard]] Token observe(const Object* observer, std::function<void(const T&)> handler,
                                ObserveOptions options = New) const {
        return owner_->observe(observer, QString::fromLatin1(name_), options,
                               [handler = std::move(handler)](const Change& change) { handler(change.value<T>()); });
    }

    QVariant variant() const override { return toVariant(compute_()); }
    bool setVariant(const QVariant&) override { return false; }
    QStringList dependencies() const override {
        QStringList result;
        for (const char* path : from_)
            if (path) result.append(QString::fromLatin1(path));
        return result;
    }

private:
    std::array<const char*, 8> from_{};
    std::function<T()> compute_;
};

} // namespace vela
