#include "libs/mediawriters/NMMOWriterStatisticsDictionary.h"

#include <cmath>

namespace vela {

double NMMOWriterStatisticsDictionary::Rate::roll() {
    const Clock::time_point now = Clock::now();
    const double seconds = std::chrono::duration<double>(now - since).count();
    if (seconds >= 1) {
        perSecond = sum / seconds;
        sum = 0;
        since = now;
    }
    return perSecond;
}

quint64 NMMOWriterStatisticsDictionary::NSUIntergerForKey(const QString& key) const {
    std::lock_guard lock(mutex_);
    if (auto found = rates_.find(key); found != rates_.end()) return quint64(std::llround(found->roll()));
    const QVariant value = values_.value(key);
    return value.canConvert<double>() && value.toDouble() >= 0 ? value.toULongLong() : 0;
}

bool NMMOWriterStatisticsDictionary::encoderHardwareAccelerated() const {
    std::lock_guard lock(mutex_);
    return values_.value(hardwareAccelerated).toBool();
}

void NMMOWriterStatisticsDictionary::set(const QString& key, const QVariant& value) {
    std::lock_guard lock(mutex_);
    values_[key] = value;
}

void NMMOWriterStatisticsDictionary::add(const QString& key, quint64 amount) {
    std::lock_guard lock(mutex_);
    QVariant& value = values_[key];
    value = value.toULongLong() + amount;
}

void NMMOWriterStatisticsDictionary::addToRate(const QString& key, double amount) {
    std::lock_guard lock(mutex_);
    Rate& rate = rates_[key];
    rate.roll();
    rate.sum += amount;
}

double NMMOWriterStatisticsDictionary::rate(const QString& key) const {
    std::lock_guard lock(mutex_);
    auto found = rates_.find(key);
    return found == rates_.end() ? 0 : found->roll();
}

} // namespace vela
