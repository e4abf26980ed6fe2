#pragma once

#include "platform/composition/Patch.h"
#include "platform/composition/time/QCNMTimelines.h"

namespace vela {

// Plays keyframe curves on the patch's clock, each at an output of its own. The files' older patch class and the
// plug-in that takes its place are both this one.
class TimeLine : public Patch {
public:
    TimeLine() : Patch(TimeMode::Idle) {}

    QStringList plugInKeys() const override { return {QStringLiteral("timeLines")}; }
    void setSerializedValue(const QVariant& value, const QString& key) override;
    // What is no list, or an empty one, leaves the curves as they are.
    virtual void setTimeLines(const QVariantList& timeLines);

    // "output_1" for 0.
    static QString portKeyForOutputIndex(int index);

protected:
    bool execute(const Execution& frame) override;

private:
    QCNMTimelines timelines_;
    std::vector<Port*> ports_;
};

} // namespace vela
