#include "libs/foundation/Versions.h"

#include "platform/data/SystemVersion.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

#include <QRegularExpression>
#include <QStringList>
#include <algorithm>
#include <limits>
#include <mutex>

namespace vela {

namespace {

const QRegularExpression suffixLetters(QStringLiteral("[dabfcr]"));

int compare(qint64 one, qint64 other) {
    return (one > other) - (one < other);
}

// How near to a release the letters of the component say it is.
int stage(const QString& component) {
    if (component.contains('d')) return 0;
    if (component.contains('a')) return 1;
    if (component.contains('b')) return 2;
    return component.contains(QLatin1String("fc")) || component.contains(QLatin1String("rc")) ? 3 : 4;
}

int compareComponents(const QString& one, const QString& other) {
    if (const int order = compare(leadingNumber(one), leadingNumber(other))) return order;
    if (const int order = compare(stage(one), stage(other))) return order;
    if (stage(one) == 4) return 0;
    return compare(leadingNumber(one.split(suffixLetters).last()), leadingNumber(other.split(suffixLetters).last()));
}

QStringList componentsOf(QString version, bool ignoreLetters) {
    static const QRegularExpression outerLetters(QStringLiteral("^\\p{L}+|\\p{L}+$"));
    if (ignoreLetters) version.remove(outerLetters);
    return version.toLower().split('.');
}

// Whether the system is 10.`minor` or newer. Release 11 followed 10.15.
bool isAtLeast(int minor) {
    const SystemVersion version = systemVersion();
    return version.major >= 11 || (version.major == 10 && version.minor >= minor);
}

bool runsMinor(int minor) {
    static std::once_flag isTold;
    std::call_once(isTold, [] {
        logMessage(
            QStringLiteral("NMSystemVersionInit: sRunningOnBigSurOrHigher = %1").arg(isAtLeast(16) ? "true" : "false"));
    });
    return isAtLeast(minor);
}

} // namespace

int leadingNumber(const QString& text) {
    using Limits = std::numeric_limits<int>;
    return int(std::clamp<qint64>(leadingInteger(text), Limits::min(), Limits::max()));
}

int compareVersion(const QString& version, const QString& withVersion, bool ignoreLetters) {
    if (version.isNull() || withVersion.isNull()) return compare(!version.isNull(), !withVersion.isNull());
    const QStringList one = componentsOf(version, ignoreLetters), other = componentsOf(withVersion, ignoreLetters);
    for (qsizetype i = 0; i < std::min(one.size(), other.size()); ++i)
        if (const int order = compareComponents(one[i], other[i])) return order;
    return compare(one.size(), other.size());
}

bool NMRunningOnLeopardOrHigher() {
    return runsMinor(5);
}
bool NMRunningOnSnowLeopardOrHigher() {
    return runsMinor(6);
}
bool NMRunningOnLionOrHigher() {
    return runsMinor(7);
}
bool NMRunningOnMountainLionOrHigher() {
    return runsMinor(8);
}
bool NMRunningOnMavericksOrHigher() {
    return runsMinor(9);
}
bool NMRunningOnYosemiteOrHigher() {
    return runsMinor(10);
}
bool NMRunningOnElCapitanOrHigher() {
    return runsMinor(11);
}
bool NMRunningOnSierraOrHigher() {
    return runsMinor(12);
}
bool NMRunningOnHighSierraOrHigher() {
    return runsMinor(13);
}
bool NMRunningOnMojaveOrHigher() {
    return runsMinor(14);
}
bool NMRunningOnCatalinaOrHigher() {
    return runsMinor(15);
}
bool NMRunningOnBigSurOrHigher() {
    return runsMinor(16);
}

QString NMSystemVersionString() {
    const SystemVersion version = systemVersion();
    const QString patch = version.patch ? QStringLiteral(".%1").arg(version.patch) : QString();
    return QStringLiteral("%1.%2%3 (%4)").arg(version.major).arg(version.minor).arg(patch, version.build);
}

} // namespace vela
