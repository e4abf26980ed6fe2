#include "app/base/files/HYTimeCodeFormatter.h"

#include "platform/data/Bundle.h"

#include <QRegularExpression>
#include <algorithm>
#include <cmath>

namespace vela {

uint64_t HYTimeCodeFormatter::unitsPerSecond() const {
    return countsFrames() ? std::max<uint64_t>(frameRate, 1) : 1000;
}

int HYTimeCodeFormatter::subSecondDigits() const {
    return countsFrames() ? std::max(2, int(QString::number(unitsPerSecond() - 1).size())) : 3;
}

QString HYTimeCodeFormatter::stringForValue(const QVariant& value) const {
    bool isNumber = false;
    const double number = value.toDouble(&isNumber);
    if (!isNumber || value.typeId() == QMetaType::QString || !(std::abs(number) < 9e18)) return {};
    const qint64 signedCount = value.typeId() == QMetaType::Double ? qint64(number) : value.toLongLong();
    const uint64_t count = uint64_t(std::abs(signedCount)), seconds = count / unitsPerSecond();
    auto padded = [](uint64_t part, int digits) {
        return QStringLiteral("%1").arg(part, digits, 10, QLatin1Char('0'));
    };
    return (signedCount < 0 ? QStringLiteral("-") : QString()) + padded(seconds / 3600, 2) + u':' +
           padded(seconds / 60 % 60, 2) + u':' + padded(seconds % 60, 2) + (countsFrames() ? u':' : u'.') +
           padded(count % unitsPerSecond(), subSecondDigits());
}

QString HYTimeCodeFormatter::framePattern() const {
    if (frameRate >= 100) return QStringLiteral("[0-9]{1,%1}").arg(subSecondDigits());
    return QStringLiteral("[0-%1][0-%2]|[0-%1]").arg(frameRate / 10).arg(std::min<uint64_t>(frameRate, 9));
}

std::optional<QVariant> HYTimeCodeFormatter::valueForString(const QString& text) const {
    const auto count = countsFrames() ? framesIn(text) : millisecondsIn(text);
    return count ? std::optional(QVariant(qulonglong(std::min(std::max(*count, minFrames), maxFrames)))) : std::nullopt;
}

// Only what stands behind a full stop is a fraction of a second.
std::optional<uint64_t> HYTimeCodeFormatter::millisecondsIn(const QString& text) {
    static const QRegularExpression time(
        QStringLiteral("^(?:(?:([0-9]{1,2}):)?([0-5]?[0-9]):(?=[0-5]?[0-9](?:\\.|$)))?([0-9]*)(?:\\.([0-9]{0,3}))?$"));
    const auto parts = time.match(text);
    if (!parts.hasMatch()) return std::nullopt;
    const QString seconds = parts.captured(3);
    if (seconds.size() > 15) return UINT64_MAX;
    return (parts.captured(1).toULongLong() * 3600 + parts.captured(2).toULongLong() * 60 + seconds.toULongLong()) *
               1000 +
           parts.captured(4).leftJustified(3, '0').toULongLong();
}

std::optional<uint64_t> HYTimeCodeFormatter::framesIn(const QString& text) const {
    static const QRegularExpression plainCount(QStringLiteral("^[0-9]*$"));
    // Hours need minutes, and minutes need seconds, each behind a colon or a full stop.
    const QRegularExpression timeCode(QStringLiteral("^((((((([0-9]{1,2})(:|\\.))|^)(([0-5][0-9]|[0-9])(:|\\.)))|^)"
                                                     "([0-5][0-9]|[0-9])(:|\\.))|^)(%1)$")
                                          .arg(framePattern()));
    if (!plainCount.match(text).hasMatch() && !timeCode.match(text).hasMatch()) return std::nullopt;

    static const QRegularExpression separator(QStringLiteral("[:.]"));
    const QStringList parts = text.split(separator);
    const uint64_t units = unitsPerSecond(), weights[] = {1, units, 60 * units, 3600 * units};
    uint64_t count = 0;
    for (qsizetype i = 0; i < std::min<qsizetype>(parts.size(), 4); ++i) {
        bool fits = true;
        const uint64_t part = parts[parts.size() - 1 - i].toULongLong(&fits);
        // Only a plain count can be too long for a number.
        if (!fits && !parts[parts.size() - 1 - i].isEmpty()) return UINT64_MAX;
        count += part * weights[i];
    }
    return count;
}

bool HYTimeCodeFormatter::isPartialStringValid(QString& text, int&) const {
    text.replace(u',', u'.'); // the number pad of many languages has no full stop
    static const QRegularExpression begunTime(QStringLiteral("^([0-9]{1,2}:){0,2}[0-9]*(\\.[0-9]{0,3})?$"));
    if (!countsFrames()) return begunTime.match(text).hasMatch();
    const QRegularExpression begun(QStringLiteral("^((([0-9]{1,2})(:|\\.)?){0,3})[0-9]{0,%1}$").arg(subSecondDigits()));
    return begun.match(text).hasMatch();
}

QString HYTimeCodeFormatter::errorDescription() const {
    const QString text = QStringLiteral("Time code does not match the format %1 or exceeds the allowed range.")
                             .arg(countsFrames() ? QStringLiteral("'hh:mm:ss:ff'") : QStringLiteral("'hh:mm:ss.mss'"));
    return Bundle::main().localizedString(text);
}

} // namespace vela
