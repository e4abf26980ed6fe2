#include "platform/ui/Formatter.h"

#include "platform/data/Values.h"

#include <QLocale>
#include <QRegularExpression>
#include <algorithm>
#include <cmath>

namespace vela {

// The user's, unless that has other digits than all other texts of the program: a field reads what it shows, and
// choices are found by their texts.
static QLocale localeOfNumbers() {
    const QLocale own;
    return own.zeroDigit() == u"0" ? own : QLocale(QLocale::English);
}

NumberFormatter::NumberFormatter(const QString& pattern, const QString& unit)
    : isGrouped_(pattern.contains(',')), unit_(unit) {
    const QString decimals = pattern.contains('.') ? pattern.section('.', 1) : QString();
    leastDecimals_ = int(decimals.count('0'));
    mostDecimals_ = leastDecimals_ + int(decimals.count('#'));
}

QString NumberFormatter::digits(double number, bool grouped) const {
    QLocale locale = localeOfNumbers();
    if (!grouped) locale.setNumberOptions(QLocale::OmitGroupSeparator);
    QString text = locale.toString(number, 'f', mostDecimals_);
    text.remove(QChar(0x200e)); // before the minus of Hebrew, where no number is read with it
    const QString point = locale.decimalPoint();
    const auto at = text.lastIndexOf(point);
    if (at < 0) return text;
    while (text.endsWith(locale.zeroDigit()) && text.size() - at - point.size() > leastDecimals_) text.chop(1);
    if (text.endsWith(point)) text.chop(point.size());
    return text;
}

QString NumberFormatter::stringForValue(const QVariant& value) const {
    const QString number = editingStringForValue(value);
    if (number.isNull()) return number;
    const double amount = *doubleValue(value) * scale;
    const QString shown = isGrouped_ && std::isfinite(amount) ? digits(amount, true) : number;
    return unit_.isEmpty() ? shown : shown + u' ' + unit_;
}

QString NumberFormatter::editingStringForValue(const QVariant& value) const {
    const auto number = doubleValue(value);
    if (!number) return {};
    if (std::isinf(*number)) return *number > 0 ? QStringLiteral("+∞") : QStringLiteral("-∞");
    return std::isnan(*number) ? QString() : digits(*number * scale, false);
}

QString NumberFormatter::withoutUnit(QString text) const {
    text = text.trimmed();
    for (auto letters = unit_.size(); letters > 0; --letters) // it may be typed in part
        if (text.endsWith(unit_.left(letters), Qt::CaseInsensitive)) return text.chopped(letters).trimmed();
    return text;
}

std::optional<QVariant> NumberFormatter::valueForString(const QString& text) const {
    const QString plain = withoutUnit(text);
    bool isNumber = false;
    // Many type the point or the comma of their keyboard whatever the language. Where decimals are typed, one of them
    // is never that of thousands: "1.125" would jump to 1125 with its last digit.
    const QLocale withThousands = localeOfNumbers();
    QLocale own = withThousands;
    if (mostDecimals_ > 0) own.setNumberOptions(QLocale::RejectGroupSeparator);
    double number = own.toDouble(plain, &isNumber);
    if (!isNumber) number = QLocale::c().toDouble(QString(plain).replace(',', '.'), &isNumber);
    if (!isNumber) number = withThousands.toDouble(plain, &isNumber); // "12,000.5"
    if (!isNumber || !std::isfinite(number)) return {};
    return std::clamp(number / scale, minimum, maximum);
}

// Whatever could still become a number: digits with their separators, a sign, and parts of the unit.
bool NumberFormatter::isPartialStringValid(QString& text, int&) const {
    static const QRegularExpression beginning(QStringLiteral("^[+\\-−]?[\\d.,'\\s\\x{00a0}\\x{202f}’]*"));
    const QString rest = text.trimmed().remove(beginning);
    return rest.isEmpty() || unit_.startsWith(rest, Qt::CaseInsensitive);
}

} // namespace vela
