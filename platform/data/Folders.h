#pragma once

#include <QStringList>

namespace vela {

// The folders of the application. Each exists when it is answered; empty when it can't be made.
QString applicationSupportFolder(); // ends in the bundle identifier
QString cachesFolder();
QString temporaryFolder(); // only this user sees into it
// The user's own support folder and then those of all users, which may not exist.
QStringList applicationSupportFolders();
// What the maker's applications share, by the name of their group.
QString groupContainerFolder(const QString& group);

} // namespace vela
