#include "libs/foundation/Paths.h"

#include "libs/foundation/BundleInformation.h"
#include "platform/data/Files.h"

#include <QDir>
#include <QLocale>
#include <filesystem>
#include <sys/stat.h>

namespace vela {

namespace fs = std::filesystem;

namespace {

fs::path systemPath(const QString& path) {
    return QFile::encodeName(path).toStdString();
}

bool isThere(const QString& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(systemPath(path), error));
}

} // namespace

quint64 fileSize(const QString& path) {
    struct stat status {};
    if (stat(QFile::encodeName(path).constData(), &status) != 0) return 0;
    if (!S_ISDIR(status.st_mode)) return quint64(status.st_size);
    quint64 sum = 0;
    std::error_code error;
    fs::recursive_directory_iterator item(systemPath(path), fs::directory_options::skip_permission_denied, error), end;
    for (; !error && item != end; item.increment(error))
        if (lstat(item->path().c_str(), &status) == 0) sum += quint64(status.st_size);
    return sum;
}

QString byteSizeString(qint64 bytes) {
    struct Unit {
        qint64 size;
        const char *key, *text;
    };
    static constexpr Unit units[] = {{qint64(1) << 40, "TeraBytes", "TB"},
                                     {qint64(1) << 30, "GigaBytes", "GB"},
                                     {qint64(1) << 20, "MegaBytes", "MB"},
                                     {qint64(1) << 10, "KiloBytes", "KB"},
                                     {1, "Bytes", "Bytes"}};
    const Unit* unit = units;
    while (unit->size > 1 && bytes <= unit->size) ++unit;
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    return locale.toString(double(bytes) / double(unit->size), 'f', 1) + foundationString(unit->key, unit->text);
}

QString standardizedPath(const QString& path) {
    return QDir::cleanPath(pathWithoutTilde(path));
}

QString pathByResolvingSymlinksAndAliases(const QString& path) {
    const QString standard = standardizedPath(path);
    return standard.startsWith('/') ? pathWithoutLinks(standard) : QString();
}

QString pathByIterativelyResolvingSymlinkOrAlias(const QString& path) {
    QString current = path;
    for (int links = 0; links < 40 && isThere(current); ++links) { // as many as the kernel follows
        const QString next = pathByConditionallyResolvingSymlink(current);
        if (next.isEmpty()) return current;
        current = next;
    }
    return {};
}

QString pathByConditionallyResolvingSymlink(const QString& path) {
    std::error_code error;
    const fs::path link = systemPath(path), destination = fs::read_symlink(link, error);
    return error ? QString() : QFile::decodeName((link.parent_path() / destination).c_str());
}

QString pathByResolvingSymlink(const QString& path) {
    const QString destination = pathByConditionallyResolvingSymlink(path);
    return destination.isEmpty() ? path : destination;
}

QString absolutePathWithBasePath(const QString& basePath, const QString& relativePath) {
    return standardizedPath(basePath + '/' + relativePath);
}

std::optional<QString> relativePathWithBasePath(const QString& basePath, const QString& absolutePath) {
    const QString base = QDir::cleanPath(basePath), path = QDir::cleanPath(absolutePath);
    if (path == base) return QString();
    const QString folder = base.endsWith('/') ? base : base + '/';
    return path.startsWith(folder) ? std::optional(path.mid(folder.size())) : std::nullopt;
}

QString pathExtension(const QString& path) {
    const QString name = path.section('/', -1);
    const qsizetype dot = name.lastIndexOf('.');
    const QString extension = dot > 0 ? name.mid(dot + 1) : QString();
    return extension.contains(' ') ? QString() : extension;
}

QString pathWithoutExtension(const QString& path) {
    const qsizetype length = pathExtension(path).size();
    return length ? path.chopped(length + 1) : path;
}

QString uniquePath(const QString& path, const QString& separator, int firstNumber,
                   const std::function<bool(const QString&)>& mayReplace) {
    const QString extension = pathExtension(path), ending = extension.isEmpty() ? QString() : '.' + extension;
    QString candidate = path;
    for (int number = firstNumber; isThere(candidate) && !(mayReplace && mayReplace(candidate)); ++number)
        candidate = pathWithoutExtension(path) + separator + QString::number(number) + ending;
    return candidate;
}

QString uniquePathForProposedPath(const QString& path) {
    return uniquePath(path, QStringLiteral("-"), 1);
}

std::optional<QUrl> URLToTempFolderOnSameVolume(const QUrl& url) {
    if (!url.isLocalFile()) return std::nullopt;
    const auto folder = replacementFolder(url.toLocalFile());
    return folder ? std::optional(QUrl::fromLocalFile(*folder)) : std::nullopt;
}

} // namespace vela
