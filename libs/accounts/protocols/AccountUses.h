#pragma once

#include <QString>

namespace vela {

// Posted with an account as sender, to hear what is on air with it: observers add their titles as keys of the user
// info.
inline const QString AccountUsesNotification = QStringLiteral("AccountUsesNotification");

} // namespace vela
