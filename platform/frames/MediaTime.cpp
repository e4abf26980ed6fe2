#include "platform/frames/MediaTime.h"

#include "platform/object/Value.h"

#include <cmath>
#include <limits>
#include <numeric>

namespace vela {

namespace {

using Wide = __int128;
constexpr Wide largest = std::numeric_limits<int64_t>::max();
constexpr Wide smallest = std::numeric_limits<int64_t>::min();
constexpr int64_t largestScale = std::numeric_limits<int32_t>::max();

Wide divide(Wide value, Wide divisor, TimeRounding rounding) {
    Wide quotient = value / divisor, rest = value % divisor;
    if (rest == 0) return quotient;
    int away = value < 0 ? -1 : 1;
    switch (rounding) {
    case TimeRounding::HalfAwayFromZero:
        return (rest < 0 ? -rest : rest) * 2 >= divisor ? quotient + away : quotient;
    case TimeRounding::TowardZero:
        return quotient;
    case TimeRounding::AwayFromZero:
        return quotient + away;
    case TimeRounding::TowardNegativeInfinity:
        return value < 0 ? quotient - 1 : quotient;
    case TimeRounding::TowardPositiveInfinity:
        return value < 0 ? quotient : quotient + 1;
    }
    return quotient;
}

// value / timescale seconds in that scale, or in the finest below it in which the value fits; infinite when none does.
MediaTime fit(Wide value, int64_t timescale, int64_t scale, uint32_t flags, int64_t epoch) {
    Wide scaled = divide(value * scale, timescale, TimeRounding::HalfAwayFromZero);
    while ((scaled > largest || scaled < smallest) && scale > 1) {
        scale /= 2;
        scaled = divide(value * scale, timescale, TimeRounding::HalfAwayFromZero);
    }
    if (scaled > largest) return MediaTime::positiveInfinity();
    if (scaled < smallest) return MediaTime::negativeInfinity();
    MediaTime result{int64_t(scaled), int32_t(scale)};
    result.epoch = epoch;
    result.flags |= flags & MediaTime::Rounded;
    if (scaled * timescale != value * scale) result.flags |= MediaTime::Rounded;
    return result;
}

MediaTime special(uint32_t flag) {
    MediaTime time;
    time.flags = MediaTime::Valid | flag;
    return time;
}

// Place in the order of all times; numbers share one.
int rank(const MediaTime& time) {
    if (!time.isValid()) return 4;
    if (time.flags & MediaTime::Indefinite) return 3;
    if (time.flags & MediaTime::PositiveInfinity) return 2;
    if (time.flags & MediaTime::NegativeInfinity) return 0;
    return 1;
}

// The sum of two times that are not both numbers.
MediaTime specialSum(const MediaTime& a, const MediaTime& b) {
    if (!a.isValid() || !b.isValid()) return {};
    if ((a.flags | b.flags) & MediaTime::Indefinite) return MediaTime::indefinite();
    if (a.isInfinite() && b.isInfinite() && rank(a) != rank(b)) return {};
    return a.isInfinite() ? a : b;
}

// a + sign * b for numbers, in their least common scale, or in the finer of the two when that is too large.
MediaTime sum(const MediaTime& a, const MediaTime& b, int sign, int64_t epoch) {
    int64_t common = std::lcm(int64_t(a.timescale), int64_t(b.timescale));
    int64_t scale = common <= largestScale ? common : std::max(a.timescale, b.timescale);
    Wide value = Wide(a.value) * (common / a.timescale) + Wide(b.value) * (common / b.timescale) * sign;
    return fit(value, common, scale, a.flags | b.flags, epoch);
}

} // namespace

MediaTime MediaTime::positiveInfinity() {
    return special(PositiveInfinity);
}
MediaTime MediaTime::negativeInfinity() {
    return special(NegativeInfinity);
}
MediaTime MediaTime::indefinite() {
    return special(Indefinite);
}

MediaTime MediaTime::fromSeconds(double seconds, int32_t timescale) {
    if (std::isnan(seconds) || timescale <= 0) return {};
    if (std::isinf(seconds)) return seconds > 0 ? positiveInfinity() : negativeInfinity();
    int32_t scale = timescale;
    while (std::abs(seconds) * scale >= 0x1p63 && scale > 1) scale /= 2;
    double units = seconds * scale;
    if (units >= 0x1p63) return positiveInfinity();
    if (units < -0x1p63) return negativeInfinity();
    double whole = std::round(units);
    MediaTime result{int64_t(whole), scale};
    if (whole != units) result.flags |= Rounded;
    return result;
}

double MediaTime::seconds() const {
    if (isNumeric()) return double(value) / timescale;
    if (!isInfinite()) return std::numeric_limits<double>::quiet_NaN();
    return flags & PositiveInfinity ? std::numeric_limits<double>::infinity()
                                    : -std::numeric_limits<double>::infinity();
}

MediaTime MediaTime::scaledTo(int32_t newScale, TimeRounding rounding) const {
    if (!isNumeric()) return *this;
    if (newScale <= 0) return {};
    if (newScale == timescale) return *this;
    Wide scaled = divide(Wide(value) * newScale, timescale, rounding);
    if (scaled > largest) return positiveInfinity();
    if (scaled < smallest) return negativeInfinity();
    MediaTime result{int64_t(scaled), newScale};
    result.epoch = epoch;
    result.flags = flags;
    if (scaled * timescale != Wide(value) * newScale) result.flags |= Rounded;
    return result;
}

MediaTime MediaTime::operator+(const MediaTime& other) const {
    if (!isNumeric() || !other.isNumeric()) return specialSum(*this, other);
    if (epoch && other.epoch && epoch != other.epoch) return {};
    return sum(*this, other, 1, epoch ? epoch : other.epoch);
}

MediaTime MediaTime::operator-(const MediaTime& other) const {
    if (!isNumeric() || !other.isNumeric()) return specialSum(*this, -other);
    if (epoch && other.epoch && epoch != other.epoch) return {};
    return sum(*this, other, -1, epoch == other.epoch ? 0 : epoch + other.epoch);
}

MediaTime MediaTime::operator-() const {
    if (isInfinite()) return flags & PositiveInfinity ? negativeInfinity() : positiveInfinity();
    return isNumeric() ? fit(-Wide(value), timescale, timescale, flags, epoch) : *this;
}

MediaTime MediaTime::operator*(int32_t factor) const {
    if (isInfinite()) return factor == 0 ? MediaTime() : factor > 0 ? *this : -*this;
    return isNumeric() ? fit(Wide(value) * factor, timescale, timescale, flags, epoch) : *this;
}

MediaTime MediaTime::operator*(double factor) const {
    if (!isValid() || std::isnan(factor)) return {};
    if (isInfinite()) return factor == 0 ? MediaTime() : factor > 0 ? *this : -*this;
    if (!isNumeric()) return *this;
    if (std::isinf(factor))
        return value == 0 ? MediaTime() : (value > 0) == (factor > 0) ? positiveInfinity() : negativeInfinity();
    long double exact = static_cast<long double>(value) * factor;
    // A coarse scale is refined, so that half of 1/25 s is not 0.
    int64_t finer = 1;
    if (exact != std::rint(exact)) finer = std::max<int64_t>(1, (65536 + timescale - 1) / timescale);
    long double units = std::round(exact * finer);
    if (std::abs(units) >= 0x1p94L) return units > 0 ? positiveInfinity() : negativeInfinity();
    MediaTime result = fit(Wide(units), timescale * finer, timescale * finer, flags, epoch);
    if (units != exact * finer) result.flags |= Rounded;
    return result;
}

std::weak_ordering MediaTime::operator<=>(const MediaTime& other) const {
    if (int a = rank(*this), b = rank(other); a != 1 || b != 1) return a <=> b;
    if (epoch != other.epoch) return epoch <=> other.epoch;
    return Wide(value) * other.timescale <=> Wide(other.value) * timescale;
}

QVariantMap MediaTime::toDictionary() const {
    return {{"value", qlonglong(value)}, {"timescale", timescale}, {"epoch", qlonglong(epoch)}, {"flags", flags}};
}

MediaTime MediaTime::fromDictionary(const QVariantMap& dictionary) {
    auto number = [&](const char* key) { return fromVariant<qlonglong>(dictionary.value(key)).value_or(0); };
    MediaTime time;
    time.flags = uint32_t(number("flags")) & (Valid | Rounded | PositiveInfinity | NegativeInfinity | Indefinite);
    if (!time.isNumeric()) return time.isValid() ? time : MediaTime();
    qlonglong scale = number("timescale");
    if (scale <= 0 || scale > largestScale) return {};
    time.value = number("value");
    time.timescale = int32_t(scale);
    time.epoch = number("epoch");
    return time;
}

QString MediaTime::description() const {
    if (!isValid()) return QStringLiteral("invalid");
    if (flags & Indefinite) return QStringLiteral("indefinite");
    if (isInfinite()) return flags & PositiveInfinity ? QStringLiteral("+infinity") : QStringLiteral("-infinity");
    return QStringLiteral("%1/%2 = %3 s").arg(value).arg(timescale).arg(seconds(), 0, 'f', 3);
}

QVariantMap TimeRange::toDictionary() const {
    return {{"start", start.toDictionary()}, {"duration", duration.toDictionary()}};
}

TimeRange TimeRange::fromDictionary(const QVariantMap& dictionary) {
    return {MediaTime::fromDictionary(dictionary.value("start").toMap()),
            MediaTime::fromDictionary(dictionary.value("duration").toMap())};
}

} // namespace vela
