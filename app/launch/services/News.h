#pragma once

#include "libs/networking/NMWebsnippetFeed.h"

namespace vela {

// Marks the menu item of the news, and the application in the desktop's dock, with the number of unread ones.
void showUnreadNews(qsizetype count);

// The small number at the application's icon in the dock, where the desktop has one. 0 or less takes it off.
void updateDockBadgeWithCount(qint64 count);

} // namespace vela
