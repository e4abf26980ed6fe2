#include "platform/composition/PlugIn.h"
#include "platform/composition/time/Interpolation.h"
#include "platform/composition/time/TimeLog.h"

namespace vela {

// Takes the place of the older interpolation patch in compositions that are opened on newer systems.
class QCNMInterpolationPlugIn : public Interpolation {
protected:
    bool execute(const Execution& frame) override {
        logPatchTime(*this, frame, QStringLiteral("Interpolation"));
        return Interpolation::execute(frame);
    }
};

VELA_PLUGIN(QCNMInterpolationPlugIn, {"NMInterpolation", "NM Interpolation plug-in"})

} // namespace vela
