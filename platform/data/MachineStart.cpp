#include "platform/data/MachineStart.h"

#include <QFile>

namespace vela {

QString startOfMachine() {
    static const QString start = [] {
        QFile file(QStringLiteral("/proc/sys/kernel/random/boot_id"));
        return file.open(QFile::ReadOnly) ? QString::fromLatin1(file.readAll().trimmed()) : QString();
    }();
    return start;
}

} // namespace vela
