#include "platform/composition/time/QCNMTimelines.h"

#include "platform/data/Values.h"

namespace vela {

QCNMTimelines::QCNMTimelines(const QVariantList& timelines) {
    const auto read = [](const QVariantMap& keyFrame, const char* key) -> TimeValue {
        const QVariantMap entry = mapValue(keyFrame.value(QLatin1String(key))).value_or(QVariantMap());
        return {doubleValue(entry.value(QStringLiteral("time"))).value_or(0),
                doubleValue(entry.value(QStringLiteral("value"))).value_or(0)};
    };
    for (const QVariant& timeline : timelines) {
        timelines_.emplace_back();
        const QVariantMap entry = mapValue(timeline).value_or(QVariantMap());
        for (const QVariant& value : listValue(entry.value(QStringLiteral("keyFrames"))).value_or(QVariantList())) {
            const QVariantMap keyFrame = mapValue(value).value_or(QVariantMap());
            timelines_.back().push_back({read(keyFrame, "kf"), read(keyFrame, "lc"), read(keyFrame, "rc")});
        }
    }
}

double QCNMTimelines::valueAtTime(double time, int index) const {
    const auto& keyFrames = timelines_[index];
    if (keyFrames.empty()) return 0;
    for (size_t i = 0; i < keyFrames.size(); ++i) {
        const TimeValue& anchor = keyFrames[i].anchor;
        if (anchor.time == time) return anchor.value;
        if (anchor.time > time) return i ? valueBetween(keyFrames[i - 1], keyFrames[i], time) : anchor.value;
    }
    return keyFrames.back().anchor.value;
}

double QCNMTimelines::valueBetween(const KeyFrame& a, const KeyFrame& b, double time) {
    const TimeValue points[] = {a.anchor,
                                {a.anchor.time + a.rightControl.time, a.anchor.value + a.rightControl.value},
                                {b.anchor.time + b.leftControl.time, b.anchor.value + b.leftControl.value},
                                b.anchor};
    const auto at = [&](double u, double TimeValue::*part) {
        const double v = 1 - u;
        return v * v * v * points[0].*part + 3 * v * v * u * points[1].*part + 3 * v * u * u * points[2].*part +
               u * u * u * points[3].*part;
    };
    // Ten halvings: stored shows rely on these very numbers.
    double low = 0, high = 1, u = 0.5;
    for (int i = 0; i < 10; ++i) {
        (at(u, &TimeValue::time) < time ? low : high) = u;
        u = (low + high) / 2;
    }
    return at(u, &TimeValue::value);
}

} // namespace vela
