#include "platform/data/Folders.h"

#include "platform/data/Bundle.h"
#include "platform/data/Files.h"

#include <QDir>
#include <QStandardPaths>
#include <cstdlib>
#include <unistd.h>

namespace vela {

namespace {

QString made(const QString& path) {
    return QDir().mkpath(path) ? path : QString();
}

QString placeOf(QStandardPaths::StandardLocation location) {
    return QStandardPaths::writableLocation(location) + u'/' + Bundle::main().identifier();
}

} // namespace

QString applicationSupportFolder() {
    return made(placeOf(QStandardPaths::GenericDataLocation));
}

QString cachesFolder() {
    return made(placeOf(QStandardPaths::GenericCacheLocation));
}

QString temporaryFolder() {
    const QString path = QStringLiteral("%1/%2-%3").arg(QDir::tempPath(), Bundle::main().identifier()).arg(::getuid());
    if (makePrivateFolder(path)) return path;
    // Somebody else took the name.
    static const QString own = [] {
        QByteArray pattern = QFile::encodeName(QDir::tempPath() + u'/' + Bundle::main().identifier()) + "-XXXXXX";
        return ::mkdtemp(pattern.data()) ? QFile::decodeName(pattern) : QString();
    }();
    return own;
}

QStringList applicationSupportFolders() {
    QStringList folders = QStandardPaths::standardLocations(QStandardPaths::GenericDataLocation);
    for (QString& folder : folders) folder += u'/' + Bundle::main().identifier();
    return folders;
}

QString groupContainerFolder(const QString& group) {
    return made(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + QStringLiteral("/Groups/") +
                group);
}

} // namespace vela
