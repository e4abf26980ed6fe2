#include "platform/composition/CompositionLog.h"
#include "platform/composition/PlugIn.h"
#include "platform/composition/time/TimeLine.h"
#include "platform/composition/time/TimeLog.h"

namespace vela {

// Takes the place of the older time line patch in compositions that are opened on newer systems.
class QCNMTimeLinePlugIn : public TimeLine {
public:
    void setTimeLines(const QVariantList& timeLines) override {
        if (!timeLines.isEmpty())
            logToSystem(QStringLiteral("MAGICTAG setTimeLines -> extract timeline data: doing it!"));
        TimeLine::setTimeLines(timeLines);
    }

protected:
    bool execute(const Execution& frame) override {
        logPatchTime(*this, frame, QStringLiteral("Timeline"));
        return TimeLine::execute(frame);
    }
};

VELA_PLUGIN(QCNMTimeLinePlugIn, {"NMTimeLine", "NM TimeLine plug-in"})

} // namespace vela
