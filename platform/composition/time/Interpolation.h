#pragma once

#include "platform/composition/Patch.h"

namespace vela {

// Moves a number from one value to another on the patch's clock. The files' older patch class and the plug-in that
// takes its place are both this one.
class Interpolation : public Patch {
public:
    Input<double> inputDuration{this, "inputDuration", 1, {.name = "Duration"}};
    Input<int> inputRepeat{this,
                           "inputRepeat",
                           0,
                           {.name = "Repeat", .menuItems = {"None", "Loop", "Mirrored loop", "Mirrored loop once"}}};
    Input<double> inputTension{this, "inputTension", 0, {.name = "Tension", .help = "Has no effect"}};
    Input<double> inputValue1{this, "inputValue1", 0, {.name = "Value 1"}};
    Input<double> inputValue2{this, "inputValue2", 1, {.name = "Value 2"}};
    Output<double> outputValue{this, "outputValue", {.name = "Result"}};

    Interpolation() : Patch(TimeMode::Idle) {}

    QStringList plugInKeys() const override { return {QStringLiteral("inputInterpolation")}; }
    void setSerializedValue(const QVariant& value, const QString& key) override;

protected:
    bool execute(const Execution& frame) override;

private:
    static double position(double time, double duration, int repeat);

    unsigned inputInterpolation_ = 0; // the curve, as FloatUtility counts them
};

} // namespace vela
