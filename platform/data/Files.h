#pragma once

#include "platform/object/Result.h"

#include <QByteArray>
#include <functional>

// Everything here takes plain paths, answers POSIX errors that name the path, and may be called from any thread.

namespace vela {

// The file is there whole or as it was before, and on disk when this returns. A link stays one: its target is written.
// A new file gets these permissions less the process's mask, an existing one keeps its own.
Result<void> writeFileAtomically(const QString& path, const QByteArray& data, unsigned permissions = 0666);
// At most `limit` bytes; larger files are an error.
Result<QByteArray> readFile(const QString& path, qint64 limit = qint64(1) << 31);

// Hears how many bytes are copied; false stops the copy, which then fails with ECANCELED.
using CopyProgress = std::function<bool(qint64 bytes)>;
// Copies a file or a whole folder; never over an existing one. Nothing is left behind by a failure. When `from` is a
// link its target is copied; links inside a folder stay links.
Result<void> copyItem(const QString& from, const QString& to, const CopyProgress& progress = {});
// Gives a file a second name on the same volume, which takes no room; never over an existing item. Many file systems
// can't: then copy it.
Result<void> linkItem(const QString& from, const QString& to);
// Renames, or copies and removes when `to` is on another volume; never over an existing item.
Result<void> moveItem(const QString& from, const QString& to);
// A link itself, never its target.
Result<void> removeItem(const QString& path);
Result<void> moveToTrash(const QString& path);
// Puts `replacement` in the place of `path`, which is whole at every moment. The two may be files or folders, and lie
// on different volumes.
Result<void> replaceItem(const QString& path, const QString& replacement);
// An empty folder on the volume of `path`, for building its replacement.
Result<QString> replacementFolder(const QString& path);
// Where such folders lie, only for this user: one for each volume, and one in each folder that hands its group or its
// permissions down. Empty when the volume has no place for it.
QString temporaryFolderOnVolume(const QString& path);

// One plain component that may become a file name: not empty, "." or "..", without "/" or control characters.
bool isPlainFileName(const QString& name);
// "~" at the start stands for the user's home folder; users see their folders and documents store them that way.
QString pathWithoutTilde(const QString& path);
QString pathWithTilde(const QString& path);
// The path without "..", with every link on the way followed; empty when something is missing or links go in circles.
QString pathWithoutLinks(const QString& path);
// Whether both name one existing item, however they are spelled and whatever links lead there.
bool isSameItem(const QString& one, const QString& other);
// Makes the folder with access for this user alone. False when it can't be, or when what is there is a link or is
// somebody else's.
bool makePrivateFolder(const QString& path);
// The files and packages below the folder whose extension is among these, in order of their paths. Links are followed,
// each folder is visited once, and what is found is not entered.
QStringList filesBelow(const QString& folder, const QStringList& extensions);

struct Volume {
    QString name; // the last part of the place where it is mounted
    QString mountPath;
    quint64 identifier = 0;                    // the same for all items on it while it is mounted
    qint64 totalBytes = 0, availableBytes = 0; // the second is for films, and -1 where the volume tells neither
    std::optional<qint64> largestFile;         // when the kind of volume has a limit that films reach
    bool isReadOnly = false;
    bool supportsCloning = false; // a copy on the same volume takes no time and no space
};
// The volume of the item or, while there is none yet, of the folder that will hold it.
Result<Volume> volumeOf(const QString& path);

// Attributes that users' files carry beside their content. Names are given without a "user." in front.
Result<QByteArray> extendedAttribute(const QString& path, const QString& name);
Result<void> setExtendedAttribute(const QString& path, const QString& name, const QByteArray& value);
// Succeeds also when there was none.
Result<void> removeExtendedAttribute(const QString& path, const QString& name);

} // namespace vela
