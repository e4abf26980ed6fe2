#include "platform/composition/time/TimeLine.h"

#include "platform/composition/PatchRegistry.h"
#include "platform/data/Values.h"

namespace vela {

static const bool registered = PatchRegistry::add<TimeLine>(
    {"QCTimeLine", "Time",
     "Plays keyframe curves with Bézier controls, as older files have them. For new compositions Curve is easier.",
     R"("path": {"class": "QCTimeLine", "timeLines": [{"keyFrames": [{"kf": {"time": 0, "value": 0}}, {"kf": {"time": 1, "value": 10}}]}]})"});

QString TimeLine::portKeyForOutputIndex(int index) {
    return QStringLiteral("output_%1").arg(index + 1);
}

void TimeLine::setSerializedValue(const QVariant& value, const QString&) {
    setTimeLines(listValue(value).value_or(QVariantList()));
}

void TimeLine::setTimeLines(const QVariantList& timeLines) {
    if (!timeLines.isEmpty()) timelines_ = QCNMTimelines(timeLines);
    ports_.clear();
    for (int i = 0; i < timelines_.timelinesCount(); ++i)
        ports_.push_back(&addOutput(PortType::Number, portKeyForOutputIndex(i)));
}

bool TimeLine::execute(const Execution& frame) {
    const double now = time(frame);
    for (size_t i = 0; i < ports_.size(); ++i) setNumber(*ports_[i], timelines_.valueAtTime(now, int(i)));
    return true;
}

} // namespace vela
