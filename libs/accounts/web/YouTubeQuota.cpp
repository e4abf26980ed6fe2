#include "libs/accounts/web/YouTubeQuota.h"

#include "platform/data/UserDefaults.h"
#include "platform/net/HttpClient.h"

#include <QTimeZone>

namespace vela {

namespace {

constexpr int usualUnits = 10000;
// Of a day's units, these are for what the user does, such as starting and ending a broadcast.
constexpr double reserve = 0.07;
// After so long without a new day, the pauses have grown to 2.7 times the first ones.
constexpr Seconds growth = std::chrono::hours(4);

QDateTime atYouTube(const QDateTime& now) {
    const QTimeZone pacific("America/Los_Angeles");
    return pacific.isValid() ? now.toTimeZone(pacific) : now.toOffsetFromUtc(-8 * 3600);
}

int unitsOfADay() {
    const qint64 set = UserDefaults::standard().integerValue(YouTubeQuota::DailyUnits);
    return set > 0 ? int(std::min<qint64>(set, INT32_MAX)) : usualUnits;
}

int spentOn(const QDateTime& day) {
    return UserDefaults::standard()
        .value(YouTubeQuota::SpentUnits)
        .toMap()
        .value(day.date().toString(Qt::ISODate))
        .toInt();
}

} // namespace

int YouTubeQuota::costOf(const HttpRequest& request) {
    const QString path = request.url.path();
    if (!path.startsWith(u"/youtube/v3/")) return 0;
    if (request.method != "GET") return writeCost;
    return path.endsWith(u"/liveChat/messages") ? chatCost : readCost;
}

void YouTubeQuota::spend(int units, const QDateTime& now) {
    const QString day = atYouTube(now).date().toString(Qt::ISODate);
    UserDefaults::standard().updateValue(SpentUnits, [&](const QVariant& stored) {
        return QVariantMap{{day, stored.toMap().value(day).toInt() + units}};
    });
}

Seconds YouTubeQuota::pauseFor(int units, const QDateTime& now) {
    const QDateTime there = atYouTube(now), midnight = there.date().addDays(1).startOfDay(there.timeZone());
    const Seconds untilMidnight(double(there.secsTo(midnight)));
    const double left = unitsOfADay() * (1 - reserve) - spentOn(there);
    return left < units ? untilMidnight : std::min(untilMidnight, growth * (units / left));
}

void YouTubeQuota::setUsedUp(const QDateTime& now) {
    spend(std::max(0, unitsOfADay() - spentOn(atYouTube(now))), now);
}

bool YouTubeQuota::isUsedUp(const QDateTime& now) {
    return spentOn(atYouTube(now)) >= unitsOfADay();
}

} // namespace vela
