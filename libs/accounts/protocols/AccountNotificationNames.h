#pragma once

#include <QString>

namespace vela {

// Posted by the application now and then: the accounts check whether they are still signed in.
inline const QString NMAccountTokenExpirationCheckNotification =
    QStringLiteral("NMAccountTokenExpirationCheckNotification");
// Posted by the application when a web service sends the user back after signing in. "URL" is the address; whoever
// takes it may set "handled".
inline const QString NMAccountURLEventNotification = QStringLiteral("NMAccountURLEvent");

} // namespace vela
