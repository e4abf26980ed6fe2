#pragma once

#include <QUrl>

namespace vela {

// An https address on one of the maker's hosts, which the application's information dictionary names under the key.
// Empty without such a host.
QUrl makersURL(const QString& hostKey, const QString& path);
// Not while the deployment names placeholders: then updates, news and packages are neither offered nor asked for.
bool hasMakersServers();
void setHasMakersServers(bool has); // for tests
inline const QString NMOnlineDefaultsHostKey = QStringLiteral("NMOnlineDefaultsHost");
inline const QString NMNewsHostKey = QStringLiteral("NMNewsHost");

// Whether the host can be reached now; a file always can. May wait until its name is resolved.
bool isHostReachable(const QUrl& url);
// Whether this machine has a connection by which it could load the address.
bool isNetworkConnectionUp(const QUrl& url);
// Shows the desktop's network settings. False when they were found but could not be opened.
bool showNetworkDiagnostics(); // nobody calls it yet

} // namespace vela
