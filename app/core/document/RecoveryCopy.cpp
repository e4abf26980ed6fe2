#include "app/core/document/RecoveryCopy.h"

#include "app/base/files/WorkingFolderClaim.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/PropertyList.h"

#include <QDir>
#include <QFileInfo>
#include <QSet>

namespace vela {

namespace {

const QString noteKey = QStringLiteral("recoveryCopy"); // in the document: one file, so that all of it is of one moment

QString folderOfCopies() {
    return applicationSupportFolder() + "/Unsaved Shows";
}

} // namespace

Result<QString> RecoveryCopy::makeFolder() {
    const QString folder = folderOfCopies() + '/' + UUIDString();
    if (makePrivateFolder(folderOfCopies()) && makePrivateFolder(folder)) return folder;
    return posixError(errno, folder);
}

QString RecoveryCopy::name() const {
    return document.isEmpty() ? QStringLiteral("Untitled") : ShowPackage(document.toLocalFile()).name();
}

std::optional<RecoveryCopy> RecoveryCopy::in(const QString& folder) {
    for (const QString& name : QDir(folder).entryList({"*." + ShowPackage::Extension}, QDir::Dirs | QDir::NoSymLinks)) {
        const ShowPackage package(folder + '/' + name);
        const auto document = readDictionaryFile(package.documentPath());
        if (!document || !document->contains(noteKey)) continue;
        const QVariantMap note = document->value(noteKey).toMap();
        return RecoveryCopy{.folder = folder,
                            .package = package,
                            .document = QUrl(note.value("document").toString()),
                            .fingerprint = note.value("fingerprint").toByteArray(),
                            .media = note.value("media").toMap(),
                            .changed = QFileInfo(package.documentPath()).lastModified()};
    }
    return std::nullopt;
}

QList<RecoveryCopy> RecoveryCopy::left() {
    QList<RecoveryCopy> copies;
    for (const QString& name : QDir(folderOfCopies()).entryList(QDir::Dirs | QDir::NoDotAndDotDot | QDir::NoSymLinks)) {
        const QString folder = folderOfCopies() + '/' + name;
        if (WorkingFolderClaim::isClaimed(folder)) continue;
        if (const auto copy = in(folder))
            copies.append(*copy);
        else if (QDir(folder).isEmpty())
            (void)removeItem(folder); // its program ended before the first was whole
        else
            copies.append({.folder = folder, .package = ShowPackage(folder), .isReadable = false});
    }
    return copies;
}

ShowContents RecoveryCopy::withNote(ShowContents contents) const {
    QVariantMap places;
    for (const PackageMedium& medium : std::as_const(contents.media))
        places.insert(medium.name, medium.path.isEmpty() ? medium.original : medium.path);
    contents.media.clear();
    contents.propertyList.insert(noteKey, QVariantMap{{"document", document.toString(QUrl::FullyEncoded)},
                                                      {"fingerprint", fingerprint},
                                                      {"media", places}});
    return contents;
}

QVariantMap RecoveryCopy::withoutNote(QVariantMap document) {
    document.remove(noteKey);
    return document;
}

void RecoveryCopy::remove() const {
    (void)removeItem(folder);
    QSet<QString> parents;
    for (const QString& working : WorkingFolderClaim::foldersOf(media)) parents.insert(QFileInfo(working).path());
    for (const QString& parent : std::as_const(parents)) WorkingFolderClaim::removeAbandonedFolders(parent);
}

} // namespace vela
