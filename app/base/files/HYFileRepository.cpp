#include "app/base/files/HYFileRepository.h"

#include "libs/foundation/Paths.h"
#include "libs/foundation/Strings.h"
#include "platform/data/FileTypes.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"

#include <QDir>
#include <QFileInfo>
#include <QUuid>

namespace vela {

namespace {

const QString documentPathKey = QStringLiteral("DocumentPath");

Result<void> linkOrCopy(const QString& from, const QString& to) {
    return linkItem(from, to) ? Result<void>() : copyItem(from, to);
}

bool liesIn(const QString& path, const QString& folder) {
    return !folder.isEmpty() && path.startsWith(folder + '/');
}

// Empty unless the package itself holds it. A link could make the next save take in any file of the user.
QString copyInPackage(const QUrl& package, const QString& name) {
    const QString folder = HYFileRepository::pathToFileRepositoryInDocument(package), path = folder + '/' + name;
    const bool isThere = !folder.isEmpty() && isReadableFile(path);
    return isThere && !QFileInfo(folder).isSymLink() && !QFileInfo(path).isSymLink() ? path : QString();
}

// Copies keep the time of their file.
bool isCopyOf(const QString& copy, const QString& original) {
    const QFileInfo one(copy), other(original);
    return one.size() == other.size() && one.lastModified() == other.lastModified();
}

// The copy that a pasted reference has in the working folder of its own show; empty for any other file.
QString copyInOtherWorkingFolder(const QVariantMap& pasted, const QString& identifier) {
    const QString path = QUrl(pasted.value("fileURL").toString()).toLocalFile();
    const QFileInfo file(path);
    const bool isCopy = file.fileName().startsWith(identifier) && !QUuid(file.dir().dirName()).isNull();
    return isCopy && !file.isSymLink() && isReadableFile(path) ? path : QString();
}

void reportUnsavedFiles(const QStringList& names) {
    dispatch_async_to_main_if_needed([names] {
        Alert alert("One or more media files couldn't be saved to the document bundle.",
                    "These files couldn't be saved to the document:\n\n" + names.join(", ") +
                        "\n\nPlease make a backup of the document, open it again and relocate the media file with the "
                        "Replace option for each media source in the document that's missing.");
        alert.style = Alert::Critical;
        alert.beginSheet(nullptr, [](int, bool) {});
    });
}

// False when the file is gone.
Result<bool> putIntoPackage(const HYFileReference& reference, const QString& folder) {
    if (!QDir().mkpath(folder)) {
        const Error error = posixError(errno ? errno : EACCES, folder);
        velaLog(LogSaving, 2, QStringLiteral("Failed to create the Files directory at %1.").arg(folder));
        return error;
    }
    const auto logFailure = [&](const QString& reason) {
        velaLog(LogSaving, 2,
                QStringLiteral("Failed to save a file to the bundle for file with identifier %1: %2")
                    .arg(reference.identifier(), reason));
    };
    const QString from = reference.fileURL().toLocalFile(), to = folder + '/' + reference.filenameInBundle();
    if (!isReadableFile(from)) {
        logFailure("Missing file path.");
        return false;
    }
    // An original that stands in for the copy is not linked: the user may go on to change it.
    const auto put = reference.fileStatus() == HYFileStatusFound ? linkOrCopy(from, to) : copyItem(from, to);
    if (put || isSameItem(from, to)) return true;
    logFailure(QStringLiteral("Can't either hardlink or copy the file from %1 to %2.").arg(from, to));
    return put.error();
}

} // namespace

HYFileRepository::~HYFileRepository() {
    if (!tempFolder_.isEmpty()) formerFolders_.append(tempFolder_);
    for (const QString& folder : std::as_const(formerFolders_)) (void)removeItem(folder); // only leftovers
}

QString HYFileRepository::pathToFileRepositoryInDocument(const QUrl& package) {
    return package.isLocalFile() ? QDir::cleanPath(package.toLocalFile() + "/Files") : QString();
}

QUrl HYFileRepository::tempFolderURL() const {
    std::lock_guard lock(fileReferencesLock_);
    return QUrl::fromLocalFile(tempFolder_);
}

QUrl HYFileRepository::documentURL() const {
    std::lock_guard lock(fileReferencesLock_);
    return documentURL_;
}

// ---- References

void HYFileRepository::add(const Ref<HYFileReference>& reference) {
    std::lock_guard lock(fileReferencesLock_);
    fileReferences_.insert(reference->identifier(), reference);
}

Ref<HYFileReference> HYFileRepository::fileReferenceForIdentifier(const QString& identifier) const {
    std::lock_guard lock(fileReferencesLock_);
    return fileReferences_.value(identifier);
}

QList<Ref<HYFileReference>> HYFileRepository::copiedReferences() const {
    std::lock_guard lock(fileReferencesLock_);
    auto references = fileReferences_.values();
    references.removeIf([](const auto& each) {
        return each->referenceMode() != HYFileReferenceModeCopiedIntoDocument ||
               each->fileStatus() != HYFileStatusFound;
    });
    return references;
}

Ref<HYFileReference> HYFileRepository::addFileReferenceWithFileURL(const QUrl& url, HYFileReferenceMode mode) {
    std::unique_lock folder(folderMutex_, std::defer_lock); // a copy must be known before the folder moves
    if (mode == HYFileReferenceModeCopiedIntoDocument) folder.lock();
    auto reference = make<HYFileReference>(refOf(this), url, mode);
    add(reference);
    return reference;
}

Ref<HYFileReference> HYFileRepository::addFileReferenceWithData(const QByteArray& data, const QString& filename) {
    if (!isPlainFileName(filename)) return nullptr;
    std::lock_guard lock(folderMutex_);
    const QString folder = workingFolder();
    if (folder.isEmpty()) return nullptr;
    const auto reference = HYFileReference::withDictionaryRepresentation(
        refOf(this), {{"identifier", UUIDString()},
                      {"originalURL", QUrl::fromLocalFile("/From/Data/File/" + filename).toString(QUrl::FullyEncoded)},
                      {"filename", filename},
                      {"referenceMode", qint64(HYFileReferenceModeCopiedIntoDocument)}});
    const QString path = folder + '/' + reference->filenameInBundle();
    if (!writeFileAtomically(path, data)) return nullptr;
    reference->UTI = typeIdentifierOfFile(path);
    reference->fileURL = QUrl::fromLocalFile(path);
    reference->checkFileStatus();
    add(reference);
    return reference;
}

// ---- The working folder

QString HYFileRepository::workingFolder() {
    std::lock_guard lock(folderMutex_);
    if (tempFolderURL().isEmpty()) moveTempFolderToTempFolderOnVolumeWithURL(documentURL());
    return tempFolderURL().toLocalFile();
}

Result<QString> HYFileRepository::takeCopy(const QString& path, const QString& name) {
    std::lock_guard lock(folderMutex_);
    const auto copy = placeForCopy(name);
    if (!copy) return copy;
    if (const auto copied = copyItem(path, *copy); !copied) return copied.error();
    return copy;
}

Result<QString> HYFileRepository::placeForCopy(const QString& name) {
    std::lock_guard lock(folderMutex_);
    const QString folder = workingFolder();
    if (folder.isEmpty()) return posixError(EACCES, name);
    return uniquePath(folder + '/' + name, "_", 1);
}

void HYFileRepository::documentDidChangeFileURL(const QUrl& url) {
    {
        std::lock_guard lock(fileReferencesLock_);
        documentURL_ = url;
    }
    std::lock_guard lock(folderMutex_);
    if (url.isEmpty() || copiedReferences().isEmpty()) return;
    moveTempFolderToTempFolderOnVolumeWithURL(url);
    gatherCopies();
}

// The copies stay behind until they are gathered.
void HYFileRepository::moveTempFolderToTempFolderOnVolumeWithURL(const QUrl& url) {
    const QString current = tempFolderURL().toLocalFile();
    QString general = url.isLocalFile() ? temporaryFolderOnVolume(url.toLocalFile()) : QString();
    if (general.isEmpty() && current.isEmpty()) general = temporaryFolder();
    velaLog(LogLoading, 3,
            QStringLiteral("tempFolderURL:%1 generalTempFolder:%2 for URL:%3").arg(current, general, url.toString()));
    if (general.isEmpty() || liesIn(current, general)) return;

    const QString folder = general + '/' + UUIDString();
    Queue::global().async([general] { WorkingFolderClaim::removeAbandonedFolders(general); });
    if (!makePrivateFolder(folder)) return;
    claims_.emplace_back(folder);
    if (!current.isEmpty()) formerFolders_.append(current);
    std::lock_guard lock(fileReferencesLock_);
    tempFolder_ = folder;
}

// Brings in the copies that lie in a former folder or a package. One that does not fit stays where it is. What was just
// saved to another volume is linked there, not copied a second time.
void HYFileRepository::gatherCopies() {
    const QString folder = tempFolderURL().toLocalFile();
    QStringList stayed;
    for (const auto& reference : copiedReferences()) {
        const QString from = reference->fileURL().toLocalFile();
        if (liesIn(from, folder)) continue;
        const bool isInPackage = !formerFolders_.contains(QFileInfo(from).path());
        const QString saved = copyInPackage(documentURL(), reference->filenameInBundle());
        const QString newest = !saved.isEmpty() && (isInPackage || isCopyOf(saved, from)) ? saved : from;
        const QString to = uniquePath(folder + '/' + reference->filenameInBundle(), "_", 1);
        const QString path = !folder.isEmpty() && linkOrCopy(newest, to) ? to : newest;
        if (path != from) reference->fileURL = QUrl::fromLocalFile(path);
        stayed.append(QFileInfo(path).path());
    }
    formerFolders_.removeIf([&](const QString& former) { return !stayed.contains(former) && removeItem(former); });
}

// ---- Saving and reading

Result<QVariantList>
HYFileRepository::propertyListRepresentationWithSavingDependencies(const QSet<QString>& identifiers,
                                                                   const QUrl& documentLocation) {
    QStringList sorted = identifiers.values(), lost;
    sorted.sort();
    const QString folder = pathToFileRepositoryInDocument(documentLocation);
    QVariantList list;
    for (const QString& identifier : std::as_const(sorted)) {
        const auto reference = fileReferenceForIdentifier(identifier);
        if (!reference) continue;
        list.append(reference->dictionaryRepresentation());
        if (folder.isEmpty() || reference->referenceMode() != HYFileReferenceModeCopiedIntoDocument) continue;
        std::lock_guard lock(folderMutex_);
        const auto wasThere = putIntoPackage(*reference, folder);
        if (!wasThere) return wasThere.error();
        if (!*wasThere) lost.append(reference->filename());
    }
    if (!lost.isEmpty()) reportUnsavedFiles(lost);
    return list;
}

void HYFileRepository::addFileReferencesFromPropertyList(const QVariantList& list, const QUrl& originalDocumentURL) {
    for (const QVariant& entry : list) addStoredReference(entry.toMap(), originalDocumentURL, false);
}

void HYFileRepository::addPastedFileReference(QVariantMap pasted) {
    const QUrl package(pasted.take(documentPathKey).toString());
    addStoredReference(pasted, package, true);
}

void HYFileRepository::addStoredReference(const QVariantMap& stored, const QUrl& package, bool isPasted) {
    std::lock_guard lock(folderMutex_);
    const auto reference = HYFileReference::withDictionaryRepresentation(refOf(this), stored);
    // Sources hold the reference that is here, so it is the one to be saved.
    if (!reference || fileReferenceForIdentifier(reference->identifier())) return;
    velaLog(LogLoading, 3, QStringLiteral("loaded reference:%1").arg(reference->description()));

    if (reference->referenceMode() == HYFileReferenceModeCopiedIntoDocument) {
        // A package names no file outside of itself; the clipboard may be ahead of the last save.
        QString copy = isPasted ? copyInOtherWorkingFolder(stored, reference->identifier()) : QString();
        if (copy.isEmpty()) copy = copyInPackage(package, reference->filenameInBundle());
        fetchCopy(*reference, copy);
    }
    add(reference);
}

void HYFileRepository::fetchCopy(HYFileReference& reference, const QString& from) {
    if (from.isEmpty()) {
        velaLog(LogLoading, 2, QStringLiteral("Source file not found!"));
        velaLog(LogLoading, 2,
                QStringLiteral("Second attempt failed to copy the inBundle file - switching it to be a referenced one. "
                               "(underlying error: %1)")
                    .arg(posixError(ENOENT, reference.filenameInBundle()).localizedDescription()));
        reference.referenceMode = HYFileReferenceModeAbsolutePath;
        return;
    }
    const QString folder = workingFolder(), to = uniquePath(folder + '/' + reference.filenameInBundle(), "_", 1);
    Result<void> fetched = folder.isEmpty() ? posixError(EACCES, from) : linkItem(from, to);
    if (!fetched && !folder.isEmpty()) {
        velaLog(LogLoading, 2,
                QStringLiteral("First attempt failed to create a linked file - trying to make a real copy instead. "
                               "(underlying error: %1)")
                    .arg(fetched.error().localizedDescription()));
        fetched = copyItem(from, to);
    }
    // Without room for a working copy the file is used where it lies.
    reference.fileURL = QUrl::fromLocalFile(fetched ? to : from);
    reference.fileStatus = HYFileStatusFound;
}

} // namespace vela
