#pragma once

#include <QtGlobal>

namespace vela {

// How many unread news there were when the application started. Reading them does not change it. Main thread.
qsizetype unreadNewsCount();
void setUnreadNewsCount(qsizetype count);

} // namespace vela
