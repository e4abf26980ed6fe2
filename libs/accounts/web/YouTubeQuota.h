#pragma once

#include "platform/threads/Queue.h"

#include <QDateTime>

namespace vela {

struct HttpRequest;

// What the user's project may still ask of YouTube until midnight Pacific Time. `sendToService` counts every request
// here that may have got there. Who asks again and again keeps the pauses that this tells: they grow with what is
// spent, so that enough is always left to end a broadcast. Safe from any thread.
namespace YouTubeQuota {

// The user defaults for the units of a day, and for what is spent, which changes with each request.
inline const QString DailyUnits = QStringLiteral("HYYouTubeDailyQuota");
inline const QString SpentUnits = QStringLiteral("HYYouTubeSpentQuota");

constexpr int readCost = 1, chatCost = 5, writeCost = 50;
// 0 for a request that goes elsewhere.
int costOf(const HttpRequest& request);

void spend(int units, const QDateTime& now = QDateTime::currentDateTimeUtc());
// How long to wait before a request of that cost is repeated.
Seconds pauseFor(int units, const QDateTime& now = QDateTime::currentDateTimeUtc());
// YouTube has refused a request for that reason, and will refuse all until midnight.
void setUsedUp(const QDateTime& now = QDateTime::currentDateTimeUtc());
bool isUsedUp(const QDateTime& now = QDateTime::currentDateTimeUtc());

} // namespace YouTubeQuota

} // namespace vela
