#include "app/base/files/PackageMedia.h"

#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/threads/Log.h"

#include <QDir>
#include <QFileInfo>

namespace vela {

// Patient, as nobody waits for it: what is on a slow disk is not lost.
static bool isThere(const QString& path) {
    return presenceOfFile(path, Seconds(10)) == FilePresence::There;
}

QString mediaFolderInPackage(const QString& package) {
    return QDir::cleanPath(package + "/Files");
}

QString copyInPackage(const QString& package, const QString& name) {
    if (package.isEmpty()) return {};
    const QString folder = mediaFolderInPackage(package), path = folder + '/' + name;
    return isThere(path) && !QFileInfo(folder).isSymLink() && !QFileInfo(path).isSymLink() ? path : QString();
}

Result<PlacedMedia> placeMedia(const QList<PackageMedium>& media, const QString& freshPackage,
                               const QString& formerPackage, bool formerIsReplaced, MediaProgress& progress) {
    PlacedMedia placed;
    const QString folder = mediaFolderInPackage(freshPackage);
    if (!media.isEmpty() && !QDir().mkpath(folder)) return posixError(errno ? errno : EACCES, folder);

    QList<std::pair<QString, QString>> copies; // from and to
    for (const PackageMedium& medium : media) {
        const QString to = folder + '/' + medium.name, kept = copyInPackage(formerPackage, medium.name);
        // Asked first: the working copy may lie on a volume that does not answer.
        if (medium.isInPackage && !kept.isEmpty() && linkItem(kept, to)) continue;
        const bool isInPlace = isThere(medium.path);
        const bool keptServes = !kept.isEmpty() && (medium.isInPackage || !isInPlace);
        if (isInPlace && medium.isOwnCopy && linkItem(medium.path, to)) continue;
        if (keptServes && linkItem(kept, to)) continue;
        if (keptServes && formerIsReplaced) {
            placed.staying.append(medium.name);
        } else if (isInPlace || keptServes) {
            copies.append({isInPlace ? medium.path : kept, to});
            progress.total += QFileInfo(copies.last().first).size();
        } else {
            placed.lost.append(medium.filename);
            velaLog(LogSaving, 2, QStringLiteral("The medium %1 is gone: %2").arg(medium.name, medium.path));
        }
    }
    for (const auto& [from, to] : copies) {
        const qint64 before = progress.copied;
        const auto copied = copyItem(from, to, [&](qint64 bytes) {
            progress.copied = before + bytes;
            return true;
        });
        if (copied) continue;
        velaLog(LogSaving, 2, QStringLiteral("Can't put %1 into the package as %2").arg(from, to));
        return copied.error();
    }
    return placed;
}

} // namespace vela
