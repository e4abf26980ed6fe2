#include "platform/composition/Patch.h"
#include "platform/composition/logic/Formula.h"

#include <QDateTime>

namespace vela {

static const Repetition& repetition(const Execution& frame) {
    static const Repetition alone;
    return frame.repetition ? *frame.repetition : alone;
}

const std::vector<FormulaSurrounding>& formulaSurroundings() {
    using Frame = const Execution&;
    static const std::vector<FormulaSurrounding> surroundings{
        {"time", [](double time, Frame) -> QVariant { return time; }, "seconds on the clock of the composition"},
        {"now", [](double, Frame) -> QVariant { return double(QDateTime::currentMSecsSinceEpoch()) / 1000; },
         "seconds since 1970, for date()"},
        {"frameWidth", [](double, Frame frame) -> QVariant { return frame.size.width(); },
         "of the picture that is drawn"},
        {"frameHeight", [](double, Frame frame) -> QVariant { return frame.size.height(); }, "likewise"},
        {"index", [](double, Frame frame) -> QVariant { return double(repetition(frame).index); },
         "inside a Repeat: which copy, from 0"},
        {"copies", [](double, Frame frame) -> QVariant { return double(repetition(frame).count); },
         "inside a Repeat: how many there are"},
        {"item", [](double, Frame frame) { return repetition(frame).item; },
         "inside a Repeat: the copy's entry of the list"},
    };
    return surroundings;
}

const FormulaSurrounding* formulaSurrounding(const QString& name) {
    for (const FormulaSurrounding& surrounding : formulaSurroundings())
        if (name == QLatin1String(surrounding.name)) return &surrounding;
    return nullptr;
}

} // namespace vela
