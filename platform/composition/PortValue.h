#pragma once

#include "platform/graphics/Image.h"

#include <QColor>
#include <QVariant>
#include <optional>

namespace vela {

// What a port carries. All values are shared and never changed in place, so anyone may keep them beyond the frame.
enum class PortType { Boolean, Index, Number, String, Color, Image, Structure, Any };

// A list or a dictionary of values, in any depth. As a variant it is a QVariantList or a QVariantMap.
class Structure {
public:
    Structure() = default;
    Structure(QVariantList list) : value_(std::move(list)) {}
    Structure(QVariantMap map) : value_(std::move(map)) {}

    bool isList() const { return value_.typeId() == QMetaType::QVariantList; }
    int count() const;
    // In a dictionary by the order of its keys. Invalid beyond the end.
    QVariant at(int index) const;
    // "player.name", "rows.0.title": dictionaries by key, lists by index.
    QVariant value(const QString& path) const;
    QVariantList list() const; // the values alone
    const QVariant& variant() const { return value_; }
    friend bool operator==(const Structure&, const Structure&) = default;

private:
    QVariant value_;
};

// The C++ type behind each type of port: bool, int, double, QString, QColor, Image, Structure, QVariant (any).
template <typename T> constexpr PortType portTypeOf();

// A value as that type. Numbers, texts, booleans and colours convert among each other: a text gives its leading decimal
// number, a number its shortest text, "#rrggbb" and {"red", "green", "blue", "alpha"} a colour. Pictures come as Image,
// PixelBufferRef, QImage or the bytes of an image file. None when there is no sensible way.
template <typename T> std::optional<T> portValue(const QVariant& value);

// The way back; an empty picture and an empty structure are invalid.
template <typename T> QVariant portVariant(const T& value);

// The value as the type has it; invalid when there is no sensible way.
QVariant convertedPortValue(const QVariant& value, PortType type);

template <typename T> bool isSamePortValue(const T& a, const T& b) {
    if constexpr (std::is_same_v<T, QVariant>)
        return a.metaType() == b.metaType() && a == b;
    else
        return a == b;
}

// The value in a form that property lists hold: colours as {"red", "green", "blue", "alpha"}, pictures as TIFF data,
// dictionaries and lists likewise inside. Invalid when there is none.
QVariant propertyListFromPortValue(const QVariant& value);

template <> constexpr PortType portTypeOf<bool>() {
    return PortType::Boolean;
}
template <> constexpr PortType portTypeOf<int>() {
    return PortType::Index;
}
template <> constexpr PortType portTypeOf<double>() {
    return PortType::Number;
}
template <> constexpr PortType portTypeOf<QString>() {
    return PortType::String;
}
template <> constexpr PortType portTypeOf<QColor>() {
    return PortType::Color;
}
template <> constexpr PortType portTypeOf<Image>() {
    return PortType::Image;
}
template <> constexpr PortType portTypeOf<Structure>() {
    return PortType::Structure;
}
template <> constexpr PortType portTypeOf<QVariant>() {
    return PortType::Any;
}

} // namespace vela
