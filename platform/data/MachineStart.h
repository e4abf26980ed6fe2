#pragma once

#include <QString>

namespace vela {

// Another text after each start of this machine, when other processes have the numbers of the former ones.
QString startOfMachine();

} // namespace vela
