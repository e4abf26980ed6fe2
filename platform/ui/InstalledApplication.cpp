#include "platform/ui/InstalledApplication.h"

#include "platform/data/ChildProcess.h"
#include "platform/data/FileLooks.h"

#include <QCollator>
#include <QDirIterator>
#include <QMimeDatabase>
#include <QProcess>
#include <QSet>
#include <QStandardPaths>

namespace vela {

namespace {

using Entry = QHash<QString, QString>;

Entry readDesktopEntry(const QString& path) {
    Entry entry;
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return entry;
    bool isMainGroup = false;
    while (!file.atEnd()) {
        const QString line = QString::fromUtf8(file.readLine()).trimmed();
        if (line.startsWith('['))
            isMainGroup = line == u"[Desktop Entry]";
        else if (isMainGroup)
            entry.insert(line.section('=', 0, 0).trimmed(), line.section('=', 1).trimmed());
    }
    return entry;
}

bool opens(const Entry& entry, const QMimeType& type) {
    if (entry["Type"] != u"Application" || entry["Hidden"] == u"true" || entry["Terminal"] == u"true") return false;
    return std::ranges::any_of(entry["MimeType"].split(';', Qt::SkipEmptyParts),
                               [&](const QString& taken) { return type.inherits(taken); });
}

} // namespace

QList<InstalledApplication> InstalledApplication::thoseThatOpen(const QString& path) {
    QList<InstalledApplication> found;
    if (path.isEmpty()) return found;
    const QMimeType type = QMimeDatabase().mimeTypeForFile(path, QMimeDatabase::MatchExtension);
    QSet<QString> seen; // the user's own entry replaces the system's
    for (const QString& folder : QStandardPaths::standardLocations(QStandardPaths::ApplicationsLocation))
        for (QDirIterator files(folder, {"*.desktop"}, QDir::Files, QDirIterator::Subdirectories); files.hasNext();) {
            const QString file = files.next(), identifier = QDir(folder).relativeFilePath(file);
            if (seen.contains(identifier)) continue;
            seen.insert(identifier);
            const Entry entry = readDesktopEntry(file);
            const QStringList command = QProcess::splitCommand(entry["Exec"]);
            if (!command.isEmpty() && opens(entry, type)) found.append({entry["Name"], entry["Icon"], command});
        }
    QCollator collator(QLocale::English);
    collator.setNumericMode(true);
    collator.setCaseSensitivity(Qt::CaseInsensitive);
    std::ranges::sort(
        found, [&](const QString& one, const QString& other) { return collator(one, other); },
        &InstalledApplication::name);
    return found;
}

QIcon InstalledApplication::icon() const {
    return QDir::isAbsolutePath(iconName) ? QIcon(iconName) : QIcon::fromTheme(iconName);
}

// Each file is an argument of its own, never a part of one that a shell might read.
bool InstalledApplication::open(const QStringList& paths) const {
    QStringList files;
    for (const QString& path : paths)
        if (presenceOfFile(path) == FilePresence::There) files.append(QFileInfo(path).absoluteFilePath());
    if (command.isEmpty() || files.isEmpty()) return false;
    if (files.size() > 1 && !command.contains("%F") && !command.contains("%U"))
        return std::ranges::all_of(files, [this](const QString& file) { return open(QStringList{file}); });
    QStringList arguments;
    for (QString word : command.mid(1)) {
        if (word.toLower() == u"%f" || word.toLower() == u"%u")
            arguments.append(files);
        else if (word.size() != 2 || word[0] != '%' || word[1] == '%') // other field codes are left out
            arguments.append(word.replace("%%", "%"));
    }
    if (!arguments.contains(files.first())) arguments.append(files);
    return startDetached(command.first(), arguments);
}

} // namespace vela
