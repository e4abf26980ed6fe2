#pragma once

#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/object/Result.h"

#include <QStringList>
#include <atomic>
#include <memory>

namespace vela {

// How far the copying of media has come, in bytes. Read by any thread.
struct MediaProgress {
    std::atomic<qint64> copied = 0, total = 0;
};

// A file that is being copied into one package. That ends when nobody holds this any more.
struct MediaCopy : MediaProgress {
    std::atomic<bool> hasBegun = false; // its turn has come
    bool hasEnded = false;              // main thread
    QString path;                       // where it lies then; empty when it could not be copied
};

// A file that a show keeps a copy of, as a save finds it.
struct PackageMedium {
    QString identifier;      // of its reference
    QString name;            // in the package
    QString filename;        // as the user knows it
    QString path;            // of the show's own copy, which may be linked, as nobody changes it; empty without one
    QString original;        // stands in for a copy; empty when it must not
    bool isOnItsWay = false; // is copied into the show's package, or will be when that is there

    std::shared_ptr<const MediaCopy> copy; // for which a save waits
};

// Puts media into a package that is being made, on any thread: by links, and where those are impossible as copies. What
// has gone from its place is taken from the former package, the one in which the show was stored; what stays in that
// one is left out. Answers what the user calls those that are nowhere, or of which only the original is left that the
// volume has no room for; the others stay in the list. Fails when another one can't be written.
Result<QStringList> placeMedia(QList<PackageMedium>& media, const QString& freshPackage, const QString& formerPackage,
                               bool formerStays, MediaProgress& progress);

// Copies a file into a package, whose media everybody may read who may read the package. Never over another file.
Result<void> copyMedium(const QString& from, const QString& to, const CopyProgress& progress);
// Clears away what copies into the package have left that never became whole, unless some are under way.
void removeAbandonedParts(const QString& package);

// The folder for media in a package, which need not be there.
QString mediaFolderInPackage(const QString& package);
// Where a medium lies in it.
QString pathInPackage(const QString& package, const QString& name);
// Empty unless the package itself holds the file.
QString copyInPackage(const QString& package, const QString& name);
// Whether they are the same, by size and time, which some disks keep to two seconds.
bool isCopyOf(const QString& copy, const QString& original);
// Whether a show's own copy can be read. A link never counts: it could make the next save take in any file of the user.
FilePresence presenceOfCopy(const QString& path, Seconds patience, const std::function<void(FilePresence)>& late = {});

} // namespace vela
