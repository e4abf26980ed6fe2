#pragma once

#include <QString>
#include <QUrl>
#include <functional>
#include <optional>

namespace vela {

// The bytes of a file, or of everything below a folder, at any depth; links count as themselves. 0 when nothing is
// there.
quint64 fileSize(const QString& path);
// "1.5KB", in units of 1024 and with the decimal sign of the user's language.
QString byteSizeString(qint64 bytes); // only tests call it

// Without "." and "..", doubled and trailing slashes; "~" in front becomes the user's folder.
QString standardizedPath(const QString& path);
// The path behind all links on the way; empty for relative paths, and when something is missing or links run in a
// circle.
QString pathByResolvingSymlinksAndAliases(const QString& path); // only tests call it
// Follows the item's own links, not those on the way to it. Empty as above.
QString pathByIterativelyResolvingSymlinkOrAlias(const QString& path); // only tests call it
// Where a link points to; empty for anything else. The second form answers the path itself then.
QString pathByConditionallyResolvingSymlink(const QString& path);
QString pathByResolvingSymlink(const QString& path); // only tests call it

QString absolutePathWithBasePath(const QString& basePath, const QString& relativePath);
// The way from the base to the path: empty for the base itself, none when the path does not lie below it.
// Only tests call it.
std::optional<QString> relativePathWithBasePath(const QString& basePath, const QString& absolutePath);

// The letters after the last dot of the name, if they can be an extension: not for ".hidden", "end." or "No. 5 live".
QString pathExtension(const QString& path);
QString pathWithoutExtension(const QString& path);
// The path or, when something is there, the first free one with a number before its extension. What may be replaced
// counts as free.
QString uniquePath(const QString& path, const QString& separator, int firstNumber,
                   const std::function<bool(const QString&)>& mayReplace = {});
// "Take.mov", "Take-1.mov", "Take-2.mov" and so on.
QString uniquePathForProposedPath(const QString& path);
// An empty folder on the volume of the item, for building what will replace it. None for URLs that name no file.
std::optional<QUrl> URLToTempFolderOnSameVolume(const QUrl& url); // only tests call it

} // namespace vela
