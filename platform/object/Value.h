#pragma once

#include <QVariant>
#include <algorithm>
#include <cmath>
#include <concepts>
#include <limits>
#include <memory>
#include <optional>
#include <type_traits>

namespace vela {

class Object;

// Objects are held by Ref and refer back by Weak.
template <typename T> using Ref = std::shared_ptr<T>;
template <typename T> using Weak = std::weak_ptr<T>;

// Whether two references mean the same object; true also after it is gone.
template <typename A, typename B> bool isSameObject(const A& a, const B& b) {
    return !a.owner_before(b) && !b.owner_before(a);
}

namespace detail {
template <typename T> struct RefTarget {};
template <typename T> struct RefTarget<std::shared_ptr<T>> { using type = T; };
template <typename T> struct WeakTarget {};
template <typename T> struct WeakTarget<std::weak_ptr<T>> { using type = T; };
template <typename T> struct OptionalTarget {};
template <typename T> struct OptionalTarget<std::optional<T>> { using type = T; };
template <typename T> struct ListEntry {};
template <typename T> struct ListEntry<QList<T>> { using type = T; };
} // namespace detail

template <typename T>
concept IsRef = requires {
    typename detail::RefTarget<T>::type;
};
template <typename T>
concept IsWeak = requires {
    typename detail::WeakTarget<T>::type;
};
template <typename T>
concept IsOptional = requires {
    typename detail::OptionalTarget<T>::type;
};
template <typename T>
concept IsList = requires {
    typename detail::ListEntry<T>::type;
};

bool isNumericVariant(const QVariant& value);
// The value of any number without loss; 0 for other kinds.
long double numberFromVariant(const QVariant& value);

// A typed value as it travels by name: objects as Ref<Object>, enumerations as numbers, lists as QVariantList, absent
// ones invalid.
template <typename T> QVariant toVariant(const T& value) {
    if constexpr (std::same_as<T, QVariant>)
        return value;
    else if constexpr (IsRef<T>) {
        if constexpr (std::is_convertible_v<typename detail::RefTarget<T>::type*, Object*>)
            return value ? QVariant::fromValue(Ref<Object>(value)) : QVariant();
        else
            return value ? QVariant::fromValue(value) : QVariant();
    } else if constexpr (IsWeak<T>)
        return toVariant(value.lock());
    else if constexpr (IsOptional<T>)
        return value ? toVariant(*value) : QVariant();
    else if constexpr (std::is_enum_v<T>)
        return QVariant::fromValue(qlonglong(value));
    else if constexpr (IsList<T>) {
        QVariantList list;
        list.reserve(value.size());
        for (const auto& entry : value) list.append(toVariant(entry));
        return list;
    } else
        return QVariant::fromValue(value);
}

// The way back. None when the value is of another kind; numbers convert among each other, whole ones without their
// fraction and at most to the type's limits; absent is a null object.
template <typename T> std::optional<T> fromVariant(const QVariant& value) {
    if constexpr (std::same_as<T, QVariant>)
        return value;
    else if constexpr (IsRef<T>) {
        using Target = typename detail::RefTarget<T>::type;
        if (!value.isValid()) return T();
        if constexpr (std::is_convertible_v<Target*, Object*>) {
            auto object = value.value<Ref<Object>>();
            auto target = std::dynamic_pointer_cast<Target>(object);
            if (object && !target) return std::nullopt;
            return target ? std::optional<T>(target) : std::nullopt;
        } else {
            if (value.metaType() != QMetaType::fromType<T>()) return std::nullopt;
            return value.value<T>();
        }
    } else if constexpr (IsWeak<T>) {
        auto strong = fromVariant<std::shared_ptr<typename detail::WeakTarget<T>::type>>(value);
        return strong ? std::optional<T>(*strong) : std::nullopt;
    } else if constexpr (IsOptional<T>) {
        if (!value.isValid()) return T();
        auto inner = fromVariant<typename detail::OptionalTarget<T>::type>(value);
        return inner ? std::optional<T>(std::move(*inner)) : std::nullopt;
    } else if constexpr (std::is_enum_v<T>) {
        auto number = fromVariant<std::underlying_type_t<T>>(value);
        return number ? std::optional<T>(T(*number)) : std::nullopt;
    } else if constexpr (std::is_arithmetic_v<T>) {
        if (!isNumericVariant(value)) return std::nullopt;
        const long double number = numberFromVariant(value);
        if constexpr (std::same_as<T, bool>)
            return number != 0;
        else if constexpr (std::is_floating_point_v<T>)
            return T(number);
        else if (std::isnan(number))
            return T(0);
        else
            return T(std::clamp<long double>(number, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
    } else {
        if (value.metaType() == QMetaType::fromType<T>()) return value.value<T>();
        if constexpr (IsList<T>) {
            if (value.typeId() != QMetaType::QVariantList) return std::nullopt;
            T list;
            const QVariantList entries = value.toList();
            for (const QVariant& entry : entries) {
                auto typed = fromVariant<typename detail::ListEntry<T>::type>(entry);
                if (!typed) return std::nullopt;
                list.append(std::move(*typed));
            }
            return list;
        }
        return std::nullopt;
    }
}

} // namespace vela
