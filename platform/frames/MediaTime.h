#pragma once

#include <QString>
#include <QVariantMap>
#include <compare>
#include <cstdint>

namespace vela {

// How a time is brought to another scale.
enum class TimeRounding { HalfAwayFromZero, TowardZero, AwayFromZero, TowardNegativeInfinity, TowardPositiveInfinity };

// An exact time or duration: value / timescale seconds. Also invalid, indefinite and plus or minus infinity. Sums keep
// the least common scale that fits; comparison is by value, not by fields.
class MediaTime {
public:
    enum Flags : uint32_t { Valid = 1, Rounded = 2, PositiveInfinity = 4, NegativeInfinity = 8, Indefinite = 16 };

    constexpr MediaTime() = default; // invalid
    // Invalid unless the scale is positive.
    constexpr MediaTime(int64_t value, int32_t timescale)
        : value(value), timescale(timescale), flags(timescale > 0 ? uint32_t(Valid) : 0) {}
    static constexpr MediaTime zero() { return {0, 1}; }
    static constexpr MediaTime invalid() { return {}; }
    static MediaTime positiveInfinity();
    static MediaTime negativeInfinity();
    static MediaTime indefinite();
    // Rounded to the nearest unit of the scale; not a number is invalid, infinities stay.
    static MediaTime fromSeconds(double seconds, int32_t timescale = 600);
    static MediaTime fromNanoseconds(uint64_t nanoseconds) { return {int64_t(nanoseconds), 1'000'000'000}; }

    bool isValid() const { return flags & Valid; }
    bool isNumeric() const { return (flags & (Valid | PositiveInfinity | NegativeInfinity | Indefinite)) == Valid; }
    bool isInfinite() const { return flags & (PositiveInfinity | NegativeInfinity); }
    // Not a number when there is none, else plus or minus infinity.
    double seconds() const;
    MediaTime scaledTo(int32_t timescale, TimeRounding rounding = TimeRounding::HalfAwayFromZero) const;

    MediaTime operator+(const MediaTime& other) const;
    MediaTime operator-(const MediaTime& other) const;
    MediaTime operator-() const;
    MediaTime operator*(int32_t factor) const;
    MediaTime operator*(double factor) const;
    // Order: minus infinity, numbers, plus infinity, indefinite, invalid.
    std::weak_ordering operator<=>(const MediaTime& other) const;
    bool operator==(const MediaTime& other) const { return (*this <=> other) == 0; }

    // {"value", "timescale", "epoch", "flags"}, the stored form.
    QVariantMap toDictionary() const;
    static MediaTime fromDictionary(const QVariantMap& dictionary);
    QString description() const;

    int64_t value = 0;
    int32_t timescale = 0;
    uint32_t flags = 0;
    int64_t epoch = 0;
};

struct TimeRange {
    MediaTime start, duration;
    MediaTime end() const { return start + duration; }
    bool isValid() const { return start.isValid() && duration.isValid(); }
    bool contains(const MediaTime& time) const { return isValid() && time >= start && time < end(); }
    QVariantMap toDictionary() const; // {"start", "duration"}
    static TimeRange fromDictionary(const QVariantMap& dictionary);
    bool operator==(const TimeRange&) const = default;
};

} // namespace vela
