#include "platform/data/Values.h"

#include "platform/object/Value.h"

#include <array>
#include <charconv>
#include <cmath>
#include <limits>

namespace vela {

bool isNumber(const QVariant& value) {
    return isNumericVariant(value);
}

std::optional<bool> boolValue(const QVariant& value) {
    auto number = doubleValue(value);
    return number ? std::optional(*number != 0) : std::nullopt;
}

std::optional<qint64> integerValue(const QVariant& value) {
    if (!isNumber(value)) return std::nullopt;
    if (value.typeId() == QMetaType::ULongLong || value.typeId() == QMetaType::ULong) {
        const quint64 number = value.toULongLong();
        return number <= quint64(std::numeric_limits<qint64>::max()) ? std::optional(qint64(number)) : std::nullopt;
    }
    if (value.typeId() != QMetaType::Double && value.typeId() != QMetaType::Float) return value.toLongLong();
    const double number = value.toDouble();
    constexpr double limit = 9223372036854775808.0; // 2^63
    return number >= -limit && number < limit ? std::optional(qint64(number)) : std::nullopt;
}

std::optional<double> doubleValue(const QVariant& value) {
    return isNumber(value) ? std::optional(value.toDouble()) : std::nullopt;
}

namespace {

template <typename T> std::optional<T> valueOfKind(const QVariant& value) {
    return value.metaType() == QMetaType::fromType<T>() ? std::optional(value.value<T>()) : std::nullopt;
}

} // namespace

std::optional<QString> stringValue(const QVariant& value) {
    return valueOfKind<QString>(value);
}
std::optional<QByteArray> dataValue(const QVariant& value) {
    return valueOfKind<QByteArray>(value);
}
std::optional<QDateTime> dateValue(const QVariant& value) {
    return valueOfKind<QDateTime>(value);
}
std::optional<QVariantMap> mapValue(const QVariant& value) {
    return valueOfKind<QVariantMap>(value);
}

std::optional<QVariantList> listValue(const QVariant& value) {
    if (value.typeId() == QMetaType::QStringList) return value.toList();
    return valueOfKind<QVariantList>(value);
}

std::optional<QStringList> stringListValue(const QVariant& value) {
    auto list = listValue(value);
    if (!list) return std::nullopt;
    QStringList result;
    result.reserve(list->size());
    for (const QVariant& entry : *list) {
        auto text = stringValue(entry);
        if (!text) return std::nullopt;
        result.append(*text);
    }
    return result;
}

namespace {

// Answers what std::from_chars says of the number at the start.
template <typename Number> std::errc readLeading(const QString& text, Number& number) {
    const QByteArray plain = text.trimmed().toLatin1();
    const char *first = plain.constData(), *last = first + plain.size();
    if (plain.startsWith('+') && !plain.startsWith("+-")) ++first;
    return std::from_chars(first, last, number).ec;
}

} // namespace

qint64 leadingInteger(const QString& text) {
    qint64 number = 0;
    if (readLeading(text, number) != std::errc::result_out_of_range) return number;
    return text.trimmed().startsWith(u'-') ? std::numeric_limits<qint64>::min() : std::numeric_limits<qint64>::max();
}

double leadingDecimal(const QString& text) {
    double number = 0;
    readLeading(text, number);
    return std::isfinite(number) ? number : 0;
}

namespace {
constexpr qint64 beginningOf2001 = 978307200000; // in milliseconds from 1970
}

double secondsSince2001(const QDateTime& date) {
    return (double(date.toMSecsSinceEpoch()) - beginningOf2001) / 1000;
}

QDateTime dateSince2001(double seconds) {
    if (std::isnan(seconds)) return {};
    constexpr double limit = 9.2e18; // a little less than the type holds
    const qint64 milliseconds = qint64(std::round(std::clamp(seconds * 1000, -limit, limit)));
    return QDateTime::fromMSecsSinceEpoch(milliseconds + beginningOf2001, Qt::UTC);
}

namespace {

// The shortest text that reads back as the same number, without an exponent for sizes that occur.
QString numberText(double number) {
    return QString::number(number, std::abs(number) < 1e15 ? 'f' : 'g', QLocale::FloatingPointShortest);
}

QString pairText(double first, double second) {
    return QStringLiteral("{%1, %2}").arg(numberText(first), numberText(second));
}

// The numbers of a text that has exactly this form; "#" stands for a number, blanks are free.
template <size_t count> std::optional<std::array<double, count>> numbersOfForm(const QString& text, const char* form) {
    std::array<double, count> numbers{};
    size_t found = 0;
    qsizetype at = 0;
    auto skipBlanks = [&] {
        while (at < text.size() && text[at].isSpace()) ++at;
    };
    for (; *form; ++form) {
        skipBlanks();
        if (*form != '#') {
            if (at >= text.size() || text[at] != QLatin1Char(*form)) return std::nullopt;
            ++at;
            continue;
        }
        const qsizetype start = at;
        while (at < text.size() && !QStringView(u",{}").contains(text[at])) ++at;
        bool isNumber = false;
        const double number = QStringView(text).mid(start, at - start).trimmed().toDouble(&isNumber);
        if (!isNumber || !std::isfinite(number)) return std::nullopt;
        numbers[found++] = number;
    }
    skipBlanks();
    return at == text.size() ? std::optional(numbers) : std::nullopt;
}

} // namespace

QString stringFromSize(const QSizeF& size) {
    return pairText(size.width(), size.height());
}
QString stringFromPoint(const QPointF& point) {
    return pairText(point.x(), point.y());
}
QString stringFromRect(const QRectF& rect) {
    return QStringLiteral("{%1, %2}").arg(stringFromPoint(rect.topLeft()), stringFromSize(rect.size()));
}

std::optional<QSizeF> sizeFromString(const QString& text) {
    auto numbers = numbersOfForm<2>(text, "{#,#}");
    return numbers ? std::optional(QSizeF((*numbers)[0], (*numbers)[1])) : std::nullopt;
}

std::optional<QRectF> rectFromString(const QString& text) {
    auto numbers = numbersOfForm<4>(text, "{{#,#},{#,#}}");
    if (!numbers) return std::nullopt;
    auto [x, y, width, height] = *numbers;
    return QRectF(x, y, width, height);
}

QVariantMap dictionaryFromRect(const QRectF& rect) {
    return {{"X", rect.x()}, {"Y", rect.y()}, {"Width", rect.width()}, {"Height", rect.height()}};
}

std::optional<QRectF> rectFromDictionary(const QVariantMap& dictionary) {
    const auto x = doubleValue(dictionary["X"]), y = doubleValue(dictionary["Y"]);
    const auto width = doubleValue(dictionary["Width"]), height = doubleValue(dictionary["Height"]);
    const bool isRect = x && y && width && height && std::isfinite(*x + *y + *width + *height);
    return isRect ? std::optional(QRectF(*x, *y, *width, *height)) : std::nullopt;
}

} // namespace vela
