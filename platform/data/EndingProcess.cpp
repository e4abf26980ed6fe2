#include "platform/data/EndingProcess.h"

#include "platform/data/Files.h"

namespace vela {

// The first thread ends only with all others. While the system waits for them to write down a crash, it is still there.
bool isEnding(pid_t process) {
    const QByteArray status = readFile(QStringLiteral("/proc/%1/status").arg(process)).valueOr({});
    return status.contains("\nState:\tZ") || status.contains("\nCoreDumping:\t1");
}

} // namespace vela
