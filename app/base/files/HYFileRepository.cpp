#include "app/base/files/HYFileRepository.h"

#include "libs/foundation/Paths.h"
#include "libs/foundation/Strings.h"
#include "platform/data/FileLooks.h"
#include "platform/data/FileTypes.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <QDir>
#include <QFileInfo>
#include <QUuid>

namespace vela {

namespace {

const QString documentPathKey = QStringLiteral("DocumentPath");

bool liesIn(const QString& path, const QString& folder) {
    return !folder.isEmpty() && path.startsWith(folder + '/');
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

// On the volume of the document. Among the user's data if that is there, too: many systems empty the temporary folder
// when they start, and what a crash leaves must outlast that.
QString folderForCopies(const QString& document) {
    const QString own = applicationSupportFolder() + "/Working Copies";
    const auto home = volumeOf(own), volume = volumeOf(document.isEmpty() ? own : document);
    const bool isAtHome = home && volume && home->identifier == volume->identifier;
    return isAtHome && makePrivateFolder(own) ? own : temporaryFolderOnVolume(document.isEmpty() ? own : document);
}

// Where the volume does not answer, the folder goes when the next one is made beside it.
void removeWithoutWaiting(const QString& folder) {
    (void)lookAtFile(folder, briefPatience, [folder] { return bool(removeItem(folder)); });
}

} // namespace

HYFileRepository::~HYFileRepository() {
    close(false);
}

void HYFileRepository::close(bool keepsCopies) {
    isClosed_ = true;
    std::lock_guard lock(folderMutex_);
    if (!tempFolderURL().isEmpty()) formerFolders_.append(tempFolderURL().toLocalFile());
    for (const QString& folder : std::exchange(formerFolders_, {}))
        if (!keepsCopies) removeWithoutWaiting(folder);
    std::lock_guard briefly(fileReferencesLock_);
    tempFolder_.clear();
}

void HYFileRepository::keepCopiesFor(const QString& path) {
    std::lock_guard lock(folderMutex_);
    for (WorkingFolderClaim& claim : claims_) claim.keepFor(path);
}

void HYFileRepository::takeOverCopies(const QVariantMap& paths) {
    std::lock_guard lock(folderMutex_);
    QStringList folders;
    for (const QVariant& path : paths)
        if (const QFileInfo folder(QFileInfo(path.toString()).path()); !QUuid(folder.fileName()).isNull())
            folders.append(folder.filePath());
    folders.removeDuplicates();
    folders.removeIf([](const QString& folder) { return !QFileInfo(folder).isDir(); });
    for (const QString& folder : std::as_const(folders)) claims_.emplace_back(folder);
    leftCopies_ = paths;
    formerFolders_ = folders.mid(1);
    std::lock_guard briefly(fileReferencesLock_);
    tempFolder_ = folders.value(0);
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

QList<Ref<HYFileReference>> HYFileRepository::allReferences() const {
    std::lock_guard lock(fileReferencesLock_);
    return fileReferences_.values();
}

QList<Ref<HYFileReference>> HYFileRepository::copiedReferences() const {
    auto references = allReferences();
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
    reference->ownCopy = QUrl::fromLocalFile(path);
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
    linkToVolumeOf(url, {})();
    removeFormerFolders();
}

Block HYFileRepository::followDocument(const QUrl& url, const QList<PackageMedium>& written) {
    return [self = refOf(this), moveTo = linkToVolumeOf(url, written)] {
        moveTo();
        Queue::global(Queue::Quality::Utility).async([self] { self->removeFormerFolders(); });
    };
}

Block HYFileRepository::linkToVolumeOf(const QUrl& document, const QList<PackageMedium>& written) {
    QHash<QString, QUrl> links;
    if (std::lock_guard lock(folderMutex_); !document.isEmpty() && !copiedReferences().isEmpty()) {
        moveTempFolderToTempFolderOnVolumeWithURL(document);
        links = linkCopies(document.toLocalFile());
    }
    return [self = refOf(this), document, links, written] {
        for (const auto& reference : self->allReferences()) reference->documentWillMoveTo(document);
        {
            std::lock_guard lock(self->fileReferencesLock_);
            self->documentURL_ = document;
        }
        self->pointAtCopies(links, written);
    };
}

// The copies stay behind until they are gathered.
void HYFileRepository::moveTempFolderToTempFolderOnVolumeWithURL(const QUrl& url) {
    const QString current = tempFolderURL().toLocalFile();
    QString general = folderForCopies(url.toLocalFile());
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

// Links the copies that lie in a former folder or a package into the working folder, and answers their new places. One
// that can't be linked stays where it is. What was just saved to another volume is linked there.
QHash<QString, QUrl> HYFileRepository::linkCopies(const QString& document) {
    const QString folder = tempFolderURL().toLocalFile();
    QHash<QString, QUrl> links;
    for (const auto& reference : copiedReferences()) {
        const QString from = reference->ownCopy().toLocalFile();
        if (liesIn(from, folder)) continue;
        const bool isInPackage = !formerFolders_.contains(QFileInfo(from).path());
        const QString saved = copyInPackage(document, reference->filenameInBundle());
        const bool savedServes = !saved.isEmpty() && (isInPackage || isCopyOf(saved, from));
        const QString to = uniquePath(folder + '/' + reference->filenameInBundle(), "_", 1);
        const bool isLinked = !folder.isEmpty() && linkItem(savedServes ? saved : from, to);
        if (isLinked || (isInPackage && savedServes))
            links.insert(reference->identifier(), QUrl::fromLocalFile(isLinked ? to : saved));
    }
    return links;
}

void HYFileRepository::pointAtCopies(const QHash<QString, QUrl>& links, const QList<PackageMedium>& written) {
    QHash<QString, QString> stored;
    for (const PackageMedium& medium : written) stored.insert(medium.name, medium.path);
    QHash<QString, QUrl> packaged;
    for (const auto& reference : allReferences()) {
        const QString name = reference->filenameInBundle();
        if (reference->referenceMode() != HYFileReferenceModeCopiedIntoDocument) continue;
        const bool isStored = stored.contains(name) && stored[name] == reference->ownCopy().toLocalFile();
        const QUrl link = links.value(reference->identifier());
        if (!link.isEmpty()) {
            reference->ownCopy = link;
            if (link != reference->fileURL()) reference->fileURL = link;
        } else if (isStored && reference->fileStatus() != HYFileStatusFound && !reference->ownCopy().isEmpty()) {
            reference->ownCopy = QUrl::fromLocalFile(pathInPackage(documentURL().toLocalFile(), name));
        }
        if (isStored) packaged.insert(name, reference->ownCopy());
    }
    std::lock_guard lock(fileReferencesLock_);
    packaged_ = packaged;
}

// Outside the lock, since many films take a while.
void HYFileRepository::removeFormerFolders() {
    QStringList used, unused;
    for (const auto& reference : copiedReferences()) used.append(QFileInfo(reference->fileURL().toLocalFile()).path());
    {
        std::lock_guard lock(folderMutex_);
        for (const QString& former : std::as_const(formerFolders_))
            if (!used.contains(former)) unused.append(former);
        formerFolders_.removeIf([&](const QString& former) { return unused.contains(former); });
    }
    for (const QString& folder : std::as_const(unused)) (void)removeItem(folder);
}

// ---- Saving and reading

HYFileRepository::StoredFiles HYFileRepository::storedFiles(const QSet<QString>& identifiers,
                                                            const QUrl& document) const {
    QStringList sorted = identifiers.values();
    sorted.sort();
    StoredFiles stored;
    for (const QString& identifier : std::as_const(sorted)) {
        const auto reference = fileReferenceForIdentifier(identifier);
        if (!reference) continue;
        stored.references.append(reference->dictionaryRepresentationInDocument(document));
        if (reference->referenceMode() != HYFileReferenceModeCopiedIntoDocument) continue;
        const QString name = reference->filenameInBundle();
        const QUrl copy = reference->ownCopy();
        std::lock_guard lock(fileReferencesLock_);
        stored.copies.append({.name = name,
                              .filename = reference->filename(),
                              .path = copy.toLocalFile(),
                              .original = reference->wasChosenHere ? reference->originalURL().toLocalFile() : QString(),
                              .isInPackage = !copy.isEmpty() && packaged_.value(name) == copy});
    }
    // Undo may bring back what is not used now, so what lies nowhere else stays in the package.
    for (const auto& reference : copiedReferences())
        if (!identifiers.contains(reference->identifier()) &&
            !liesIn(reference->ownCopy().toLocalFile(), document.toLocalFile()))
            stored.removed.append(reference->filenameInBundle());
    return stored;
}

bool HYFileRepository::isTakingCopies(MediaProgress* progress) const {
    bool isTaking = false;
    for (const auto& reference : allReferences()) {
        const auto copy = reference->copyUnderWay();
        if (!copy) continue;
        isTaking = true;
        if (!progress) return true;
        progress->copied += copy->copied;
        progress->total += copy->total;
    }
    return isTaking;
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
    reference->wasChosenHere = isPasted;

    if (reference->referenceMode() == HYFileReferenceModeCopiedIntoDocument) {
        // A package names no file outside of itself; the clipboard may be ahead of the last save.
        QString copy = isPasted ? copyInOtherWorkingFolder(stored, reference->identifier()) : QString();
        const QString name = reference->filenameInBundle(), document = documentURL().toLocalFile();
        if (const QString left = leftCopies_.value(name).toString(); isReadableFile(left)) {
            reference->ownCopy = QUrl::fromLocalFile(left);
            reference->checkFileStatus();
            return add(reference);
        }
        if (copy.isEmpty()) copy = copyInPackage(package.toLocalFile(), name);
        if (copy.isEmpty()) copy = copyInPackage(document, name);
        const bool isFound = !copy.isEmpty();
        // One that can't be read now may be back at any time: its disk was silent, or it is still on its way.
        if (!isFound) copy = pathInPackage(isPasted || document.isEmpty() ? package.toLocalFile() : document, name);
        reference->ownCopy = QUrl::fromLocalFile(isFound ? fetchCopy(copy, name) : copy);
        reference->checkFileStatus();
        if (!isFound) velaLog(LogLoading, 2, QStringLiteral("Source file not found! ") + copy);
        std::lock_guard lock(fileReferencesLock_);
        if (liesIn(copy, document)) packaged_.insert(name, reference->ownCopy());
    }
    add(reference);
}

// Answers where the copy lies from now on.
QString HYFileRepository::fetchCopy(const QString& from, const QString& name) {
    const QString folder = workingFolder(), to = uniquePath(folder + '/' + name, "_", 1);
    Result<void> fetched = folder.isEmpty() ? posixError(EACCES, from) : linkItem(from, to);
    // Its own package keeps it for as long as the show is open, so there it may lie.
    const bool isOwn = liesIn(from, documentURL().toLocalFile());
    if (!fetched && !isOwn && !folder.isEmpty()) {
        velaLog(LogLoading, 2,
                QStringLiteral("First attempt failed to create a linked file - trying to make a real copy instead. "
                               "(underlying error: %1)")
                    .arg(fetched.error().localizedDescription()));
        fetched = copyItem(from, to);
    }
    return fetched ? to : from; // without room for a working copy the file is used where it lies
}

} // namespace vela
