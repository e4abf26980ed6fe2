#include "platform/capture/WindowInfo.h"

#include "platform/data/Values.h"

namespace vela {

namespace {
const QString NumberKey = QStringLiteral("kCGWindowNumber"), OwnerNameKey = QStringLiteral("kCGWindowOwnerName"),
              TitleKey = QStringLiteral("kCGWindowName"), OwnerProcessKey = QStringLiteral("kCGWindowOwnerPID"),
              BoundsKey = QStringLiteral("kCGWindowBounds"), OwnerRunKey = QStringLiteral("velaWindowOwnerRun");

// Whether that run of a program began before the other, since the same start of the computer.
bool isEarlier(const QString& run, const QString& than) {
    const auto boot = [](const QString& one) { return one.section(u' ', 2); };
    const auto start = [](const QString& one) { return one.section(u' ', 1, 1).toULongLong(); };
    return boot(run) == boot(than) && start(run) < start(than);
}

} // namespace

bool WindowInfo::isSameWindow(const WindowInfo& other) const {
    return number == other.number && ownerRun == other.ownerRun && !ownerRun.isEmpty();
}

// A program numbers its windows upwards, and begins later when it is started again.
bool WindowInfo::mayReplace(const WindowInfo& other) const {
    if (ownerName.isEmpty() || title.isEmpty()) return false;
    if (!ownerRun.isEmpty() && ownerRun == other.ownerRun && number < other.number) return false;
    return ownerName == other.ownerName && title == other.title && !isEarlier(ownerRun, other.ownerRun);
}

QVariantMap WindowInfo::toDictionary() const {
    return {{NumberKey, qint64(number)},
            {OwnerNameKey, ownerName},
            {TitleKey, title},
            {OwnerProcessKey, ownerProcess},
            {BoundsKey, dictionaryFromRect(bounds)},
            {OwnerRunKey, ownerRun}};
}

WindowInfo WindowInfo::fromDictionary(const QVariantMap& dictionary) {
    return {uint32_t(integerValue(dictionary[NumberKey]).value_or(0)),
            stringValue(dictionary[OwnerNameKey]).value_or(QString()),
            stringValue(dictionary[TitleKey]).value_or(QString()),
            int(integerValue(dictionary[OwnerProcessKey]).value_or(0)),
            rectFromDictionary(dictionary[BoundsKey].toMap()).value_or(QRectF()).toRect(),
            stringValue(dictionary[OwnerRunKey]).value_or(QString())};
}

} // namespace vela
