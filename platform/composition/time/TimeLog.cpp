#include "platform/composition/time/TimeLog.h"

#include "platform/composition/CompositionLog.h"
#include "platform/data/Values.h"

namespace vela {

void logPatchTime(const Patch& patch, const Execution& frame, const QString& what) {
    if (!logs(LogCompositions, 3)) return; // a line for each patch and frame fills the system's log
    const Port* port = patch.input(QStringLiteral("_time"));
    const QVariant value = port ? port->variant() : QVariant();
    if (isNumber(value)) {
        logToSystem(QStringLiteral("MAGICTAG %1 execute %2.2").arg(what).arg(value.toDouble(), 0, 'f', 6));
        return;
    }
    const QString kind = value.isValid() ? QString::fromLatin1(value.typeName()) : QStringLiteral("(null)");
    logToSystem(
        QStringLiteral("MAGICTAG %1 _time value class %2, inTime = %3.2").arg(what, kind).arg(frame.time, 0, 'f', 6));
}

} // namespace vela
