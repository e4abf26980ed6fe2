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
        announcePrior();
        Notices notices;
        if (hook_) [[unlikely]]
            setHooked(value, notices);
        else
            store(value, notices);
        notices.deliver();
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
        change(Change::Setting, std::nullopt, [&](QList<T>& list, int) {
            std::swap(list, value);
            return Exchange{value, list};
        });
    }
    QList<T> operator=(QList<T> value) {
        set(value);
        return value;
    }
    void append(T entry) { insert(-1, std::move(entry)); }
    // An index beyond the end, or negative, appends.
    void insert(int index, const T& entry) {
        change(Change::Insertion, index, [&](QList<T>& list, int at) {
            list.insert(at, entry);
            return Exchange{{}, {entry}};
        });
    }
    // False, and nothing happens, without such an entry.
    bool removeAt(int index) {
        return change(Change::Removal, index, [](QList<T>& list, int at) { return Exchange{{list.takeAt(at)}, {}}; });
    }
    bool removeOne(const T& entry) { return removeAt(indexOf(entry)); }
    bool replace(int index, const T& entry) {
        return change(Change::Replacement, index, [&](QList<T>& list, int at) {
            return Exchange{{std::exchange(list[at], entry)}, {entry}};
        });
    }
    void clear() { set({}); }

    [[nodiscard]] Token observe(const Object* observer, ChangeHandler handler, ObserveOptions options = New) const {
        return owner_->observe(observer, QString::fromLatin1(name_), options, std::move(handler));
    }

    QVariant variant() const override { return listVariant((*this)()); }
    bool setVariant(const QVariant& value) override {
        if (value.isValid() && value.typeId() != QMetaType::QVariantList) return false;
        QList<T> list;
        for (const QVariant& entry : value.toList()) {
            auto typed = fromVariant<T>(entry);
            if (!typed) return false;
            list.append(std::move(*typed));
        }
        set(std::move(list));
        return true;
    }

private:
    static QVariant listVariant(const QList<T>& list) {
        QVariantList result;
        result.reserve(list.size());
        for (const T& entry : list) result.append(toVariant(entry));
        return result;
    }

    struct Exchange {
        QList<T> before, now;
    };

    // `edit` changes the list at the place and answers the entries concerned.
    template <typename F> bool change(Change::Kind kind, std::optional<int> index, F&& edit) {
        if (owner_->priorWatches_.load(std::memory_order_relaxed))
            announcePrior(kind, index ? QList<int>{place(kind, *index, (*this)().size())} : QList<int>());
        Notices notices;
        Exchange concerned; // freed outside the lock
        {
            std::lock_guard lock(owner_->mutex_);
            const int at = index ? place(kind, *index, value_.size()) : 0;
            if (at < 0) return false;
            concerned = edit(value_, at);
            if (owner_->watches_.load(std::memory_order_relaxed))
                notices.add(*owner_, name_, kind, listVariant(concerned.before), listVariant(concerned.now),
                            index ? QList<int>{at} : QList<int>());
        }
        notices.deliver();
        return true;
    }
    static int place(Change::Kind kind, int index, qsizetype size) {
        if (kind == Change::Insertion) return index < 0 || index > size ? int(size) : index;
        return index >= 0 && index < size ? index : -1;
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
