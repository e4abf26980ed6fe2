#include "app/base/shell/notifications/UnreadNews.h"

namespace vela {

static qsizetype unread = 0;

qsizetype unreadNewsCount() {
    return unread;
}

void setUnreadNewsCount(qsizetype count) {
    unread = count;
}

} // namespace vela
