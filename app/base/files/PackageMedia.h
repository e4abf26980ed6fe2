#pragma once

#include "platform/object/Result.h"

#include <QStringList>
#include <atomic>

namespace vela {

// A file that a show keeps a copy of, as a save finds it.
struct PackageMedium {
    QString name;             // in the package
    QString filename;         // as the user knows it
    QString path;             // where it lies now
    bool isOwnCopy = true;    // nobody changes it, so it may be linked; else the original stands in for a copy
    bool isInPackage = false; // the package in which the show is stored has the same already
};

// How far the copying of media has come, in bytes. Read by any thread.
struct MediaProgress {
    std::atomic<qint64> copied = 0, total = 0;
};

struct PlacedMedia {
    QStringList staying; // the names of those that are left to the former package
    QStringList lost;    // what the user calls those that are neither in their place nor in that package
};

// Puts media into a package that is being made, on any thread: by links, and where those are impossible as copies. What
// has gone from its place is taken from the former package, the one in which the show was stored. Where that one can't
// be linked either and is to be replaced, its media stay in it. Fails when one that is there can't be written.
Result<PlacedMedia> placeMedia(const QList<PackageMedium>& media, const QString& freshPackage,
                               const QString& formerPackage, bool formerIsReplaced, MediaProgress& progress);

// The folder for media in a package, which need not be there.
QString mediaFolderInPackage(const QString& package);
// Empty unless the package itself holds the file. A link could make the next save take in any file of the user.
QString copyInPackage(const QString& package, const QString& name);

} // namespace vela
