#pragma once

#include <QUrl>

namespace vela {

// Tells the user, by a notification of the desktop, that a service account needs attention. Its button "Show" opens the
// preferences of the accounts. A later one with the same code takes the place of the earlier. Where the desktop shows
// no notifications, a window does: one for all. From any thread.
void postAccountNotificationWithId(int errorCode, const QString& account, const QString& title,
                                   const QString& description, const QUrl& imageURL = {});

} // namespace vela
