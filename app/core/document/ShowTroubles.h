#pragma once

#include "app/base/shell/events/Troubles.h"

namespace vela {

class Show;

struct NamedTrouble {
    QString name; // of what it is about; empty for the show itself
    Trouble trouble;
    QString text() const { return name.isEmpty() ? trouble.text : QStringLiteral("“%1”: %2").arg(name, trouble.text); }
};

// What is wrong with the show as a whole, and with those of its sources that anything uses. Its outputs tell their own.
// Notes are left out. Main thread.
QList<NamedTrouble> troublesOfShow(const Show& show);

} // namespace vela
