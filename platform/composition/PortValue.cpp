#include "platform/composition/PortValue.h"

#include "platform/composition/StoredPictures.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

#include <QBuffer>
#include <QLocale>
#include <cmath>
#include <limits>

namespace vela {

int Structure::count() const {
    return isList() ? int(list().size()) : int(value_.toMap().size());
}

QVariant Structure::at(int index) const {
    if (index < 0 || index >= count()) return {};
    if (isList()) return value_.toList().at(index);
    const QVariantMap map = value_.toMap();
    return std::next(map.begin(), index).value();
}

QVariant Structure::value(const QString& path) const {
    QVariant found = value_;
    for (QString rest = path;; rest = rest.section(u'.', 1)) {
        const QString step = rest.section(u'.', 0, 0);
        if (found.typeId() == QMetaType::QVariantMap) {
            const QVariantMap map = found.toMap();
            // Keys may have dots themselves: "com.nemba.velacast.comments".
            if (const auto whole = map.find(rest); whole != map.end()) return *whole;
            found = map.value(step);
        } else {
            bool isIndex = false;
            const int index = step.toInt(&isIndex);
            found =
                isIndex && found.typeId() == QMetaType::QVariantList ? Structure(found.toList()).at(index) : QVariant();
        }
        if (step.size() == rest.size()) return found;
    }
}

QVariantList Structure::list() const {
    return isList() ? value_.toList() : value_.toMap().values();
}

// The decimal number with which a text begins.
static std::optional<double> leadingNumber(const QString& text) {
    const QString trimmed = text.trimmed();
    qsizetype end = 0;
    bool hasDigit = false, hasPoint = false;
    for (; end < trimmed.size(); ++end) {
        const QChar c = trimmed[end];
        if (c >= u'0' && c <= u'9')
            hasDigit = true;
        else if (c == u'.' && !hasPoint)
            hasPoint = true;
        else if (end || (c != u'-' && c != u'+'))
            break;
    }
    if (!hasDigit) return std::nullopt;
    return QLocale::c().toDouble(trimmed.left(end));
}

template <> std::optional<double> portValue(const QVariant& value) {
    if (isNumber(value)) return value.toDouble();
    if (value.typeId() == QMetaType::QString) return leadingNumber(value.toString());
    return std::nullopt;
}

template <> std::optional<int> portValue(const QVariant& value) {
    const auto number = portValue<double>(value);
    if (!number) return std::nullopt;
    // An index is never negative; not a number counts as 0.
    return *number >= 1 ? int(std::min(*number, double(std::numeric_limits<int>::max()))) : 0;
}

template <> std::optional<QString> portValue(const QVariant& value) {
    switch (value.typeId()) {
    case QMetaType::QString:
        return value.toString();
    case QMetaType::Bool:
        return value.toBool() ? QStringLiteral("1") : QStringLiteral("0");
    case QMetaType::Double:
    case QMetaType::Float:
        return QString::number(value.toDouble(), 'g', 15);
    case QMetaType::QColor: {
        const QColor color = value.value<QColor>();
        return color.name() + QStringLiteral("%1").arg(color.alpha(), 2, 16, QLatin1Char('0'));
    }
    case QMetaType::QDateTime:
        return value.toDateTime().toString(Qt::ISODate);
    default:
        return isNumber(value) ? std::optional(value.toString()) : std::nullopt;
    }
}

// "#rgb", "#rrggbb" and "#rrggbbaa", or a name.
static std::optional<QColor> colorFromText(const QString& text) {
    if (text.size() == 9 && text.startsWith(u'#')) {
        const QColor color(text.left(7));
        bool isHex = false;
        const int alpha = text.mid(7).toInt(&isHex, 16);
        if (!color.isValid() || !isHex) return std::nullopt;
        return QColor(color.red(), color.green(), color.blue(), alpha);
    }
    const QColor color(text);
    return color.isValid() ? std::optional(color) : std::nullopt;
}

template <> std::optional<QColor> portValue(const QVariant& value) {
    if (value.typeId() == QMetaType::QColor) return value.value<QColor>();
    if (value.typeId() == QMetaType::QString) return colorFromText(value.toString());
    const auto map = mapValue(value);
    if (!map) return std::nullopt;
    float parts[4] = {};
    const char* keys[] = {"red", "green", "blue", "alpha"};
    for (int i = 0; i < 4; ++i) {
        const auto part = doubleValue(map->value(QLatin1String(keys[i])));
        if (!part && i < 3) return std::nullopt;
        parts[i] = std::clamp(float(part.value_or(0)), 0.f, 1.f);
    }
    return QColor::fromRgbF(parts[0], parts[1], parts[2], parts[3]);
}

template <> std::optional<Image> portValue(const QVariant& value) {
    if (value.metaType() == QMetaType::fromType<Image>()) return value.value<Image>();
    if (value.metaType() == QMetaType::fromType<PixelBufferRef>()) {
        const auto buffer = value.value<PixelBufferRef>();
        return buffer ? Image(buffer) : Image();
    }
    if (value.metaType() == QMetaType::fromType<std::shared_ptr<PixelBuffer>>()) {
        const auto buffer = value.value<std::shared_ptr<PixelBuffer>>();
        return buffer ? Image(buffer) : Image();
    }
    PixelBufferRef picture;
    if (value.typeId() == QMetaType::QImage) picture = PixelBuffer::fromImage(value.value<QImage>());
    if (value.typeId() == QMetaType::QByteArray) picture = decodedPicture(value.toByteArray());
    return picture ? std::optional(Image(picture)) : std::nullopt;
}

template <> std::optional<Structure> portValue(const QVariant& value) {
    if (value.typeId() == QMetaType::QVariantMap) return Structure(value.toMap());
    if (value.typeId() == QMetaType::QVariantList || value.typeId() == QMetaType::QStringList)
        return Structure(value.toList());
    return std::nullopt;
}

template <> std::optional<bool> portValue(const QVariant& value) {
    if (!value.isValid() || isJsonNull(value)) return std::nullopt;
    if (isNumber(value)) return value.toDouble() != 0;
    if (value.typeId() == QMetaType::QString) {
        const QString text = value.toString().trimmed().toLower();
        if (text == u"true" || text == u"yes") return true;
        if (text.isEmpty() || text == u"false" || text == u"no") return false;
        const auto number = leadingNumber(text);
        return !number || *number != 0;
    }
    if (auto structure = portValue<Structure>(value)) return structure->count() > 0;
    return true;
}

template <> std::optional<QVariant> portValue(const QVariant& value) {
    return value;
}

template <> QVariant portVariant(const bool& value) {
    return value;
}
template <> QVariant portVariant(const int& value) {
    return qlonglong(value);
}
template <> QVariant portVariant(const double& value) {
    return value;
}
template <> QVariant portVariant(const QString& value) {
    return value;
}
template <> QVariant portVariant(const QColor& value) {
    return value;
}
template <> QVariant portVariant(const Image& value) {
    return value ? QVariant::fromValue(value) : QVariant();
}
template <> QVariant portVariant(const Structure& value) {
    return value.variant();
}
template <> QVariant portVariant(const QVariant& value) {
    return value;
}

template <typename T> static QVariant converted(const QVariant& value) {
    const auto typed = portValue<T>(value);
    return typed ? portVariant(*typed) : QVariant();
}

QVariant convertedPortValue(const QVariant& value, PortType type) {
    switch (type) {
    case PortType::Boolean:
        return converted<bool>(value);
    case PortType::Index:
        return converted<int>(value);
    case PortType::Number:
        return converted<double>(value);
    case PortType::String:
        return converted<QString>(value);
    case PortType::Color:
        return converted<QColor>(value);
    case PortType::Image:
        return converted<Image>(value);
    case PortType::Structure:
        return converted<Structure>(value);
    case PortType::Any:
        break;
    }
    return value;
}

static QByteArray tiffData(const Image& image) {
    const QImage picture = image.toImage();
    QByteArray data;
    QBuffer buffer(&data);
    if (picture.isNull() || !picture.save(&buffer, "TIFF")) return {};
    return data;
}

QVariant propertyListFromPortValue(const QVariant& value) {
    switch (value.typeId()) {
    case QMetaType::QColor: {
        const QColor color = value.value<QColor>();
        return QVariantMap{{QStringLiteral("red"), double(color.redF())},
                           {QStringLiteral("green"), double(color.greenF())},
                           {QStringLiteral("blue"), double(color.blueF())},
                           {QStringLiteral("alpha"), double(color.alphaF())}};
    }
    case QMetaType::QVariantList: {
        QVariantList list;
        for (const QVariant& entry : value.toList()) {
            const QVariant stored = propertyListFromPortValue(entry);
            list.append(stored.isValid() ? stored : QVariant(QString())); // the others keep their places
        }
        return list;
    }
    case QMetaType::QVariantMap: {
        QVariantMap map;
        const QVariantMap entries = value.toMap();
        for (auto entry = entries.begin(); entry != entries.end(); ++entry)
            if (QVariant stored = propertyListFromPortValue(*entry); stored.isValid()) map.insert(entry.key(), stored);
        return map;
    }
    case QMetaType::QString:
    case QMetaType::QByteArray:
    case QMetaType::QDateTime:
        return value;
    default:
        break;
    }
    if (isNumber(value)) return value;
    if (const auto image = portValue<Image>(value)) {
        const QByteArray data = tiffData(*image);
        return data.isEmpty() ? QVariant() : data;
    }
    return {};
}

} // namespace vela
