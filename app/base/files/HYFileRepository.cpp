#include "app/base/files/HYFileRepository.h"

#include "libs/foundation/Paths.h"
#include "libs/foundation/Strings.h"
#include "platform/data/FileDescriptor.h"
#include "platform/data/FileLooks.h"
#include "platform/data/FileTypes.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/object/Try.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFileInfo>
#include <algorithm>
#include <fcntl.h>
#include <thread>

namespace vela {

namespace {

constexpr auto LongestRemoval = std::chrono::seconds(3);

bool liesIn(const QString& path, const QString& folder) {
    return !folder.isEmpty() && path.startsWith(folder + '/');
}

// A file that is being copied into a package is noted among the user's data until the copy is there. So it gets one
// after a crash, too: what a stored show alone names could be any file of the user.
QString folderOfNotes() {
    return applicationSupportFolder() + "/Files on Their Way";
}

QString noteOfCopying(const QString& name, const QString& package) {
    const QByteArray place = QCryptographicHash::hash(package.toUtf8(), QCryptographicHash::Sha1).toHex();
    return folderOfNotes() + '/' + name + ' ' + place;
}

const Queue& queueForNotes() {
    static const auto& queue = *new Queue(QStringLiteral("Notes of copying"), Queue::Serial, Queue::Quality::Utility);
    return queue;
}

// How many copies have that note: one that begins anew has not ended yet elsewhere. That queue's alone.
int& copiesUnderWay(const QString& note) {
    static auto& counts = *new QHash<QString, int>;
    return counts[note];
}

void noteCopying(const QString& note, const QString& path) {
    ++copiesUnderWay(note);
    if (makePrivateFolder(folderOfNotes())) (void)writeFileAtomically(note, QFile::encodeName(path));
}

void noteEndOfCopying(const QString& note, bool goesOnLater) {
    if (--copiesUnderWay(note) == 0 && !goesOnLater) (void)removeItem(note);
}

// Into whichever package, as that may have been renamed since.
bool wasBeingCopied(const HYFileReference& reference) {
    const QDir notes(folderOfNotes());
    const QByteArray original = QFile::encodeName(reference.originalURL().toLocalFile()),
                     beside = QFile::encodeName(reference.pathOfOriginal());
    return std::ranges::any_of(notes.entryList(QDir::Files), [&](const QString& note) {
        if (!note.startsWith(reference.filenameInBundle() + ' ')) return false;
        const auto path = readFile(notes.filePath(note));
        return path && (*path == original || *path == beside);
    });
}

// What is stored of a file leads from its package to the original. From the document it is another way.
QVariantMap seenFrom(const QString& document, QVariantMap stored, const QString& package) {
    const QString key = QStringLiteral("documentRelativePath"), way = stored.value(key).toString();
    if (!package.isEmpty() && !way.isEmpty() && !way.startsWith('/'))
        stored[key] = relativePathRepresentationToPath(QDir::cleanPath(package + '/' + way), document);
    return stored;
}

std::atomic<int> removals = 0;

void removeInBackground(const QStringList& paths, void (*remove)(const QString&)) {
    ++removals;
    Queue::global(Queue::Quality::Utility).async([paths, remove] {
        std::ranges::for_each(paths, remove);
        --removals;
    });
}

void removeInBackground(const QString& path) {
    removeInBackground(QStringList(path), [](const QString& each) { (void)removeItem(each); });
}

// Removes a copy from a package, but not if the document that lies there now names it: somebody else may have put a
// show in the place of ours. The package is held, so that none takes its place between the look and the removal.
void removeUnlessNamed(const QString& copy) {
    const QFileInfo medium(copy);
    const QByteArray package = QFile::encodeName(QFileInfo(medium.path()).path());
    const FileDescriptor folder(::open(package.constData(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    const QString held = QStringLiteral("/proc/self/fd/%1").arg(int(folder));
    const auto document = readFile(held + "/Document.plist");
    if (document && !document->contains(medium.completeBaseName().toUtf8()))
        (void)removeItem(pathInPackage(held, medium.fileName()));
}

} // namespace

HYFileRepository::~HYFileRepository() {
    close(false);
}

void HYFileRepository::close(bool keepsCopies) {
    if (isClosed_.exchange(true) || keepsCopies) return;
    std::scoped_lock lock(folderMutex_, fileReferencesLock_);
    QStringList unneeded = (placed_ - named_).values();
    QSet<QString> used;
    for (const auto& reference : std::as_const(fileReferences_)) used.insert(reference->ownCopy().toLocalFile());
    unneeded.removeIf([&](const QString& copy) {
        const QString name = QFileInfo(copy).fileName();
        // One that the show still uses although a document elsewhere names it could not be read for that.
        return isOnClipboard(name) || (used.contains(copy) && isNamedAnywhere(name));
    });
    if (!unneeded.isEmpty()) removeInBackground(unneeded, removeUnlessNamed);
    static auto& forTheClipboard = *new std::list<WorkingFolderClaim>;
    if (!onClipboard_.isEmpty()) {
        for (const auto& reference : std::as_const(fileReferences_))
            if (const QString copy = reference->ownCopy().toLocalFile();
                liesIn(copy, tempFolder_) && !onClipboard_.contains(reference->identifier()))
                removeInBackground(copy);
        forTheClipboard.splice(forTheClipboard.end(), claims_);
    }
    for (const WorkingFolderClaim& claim : claims_) removeInBackground(claim.folder());
}

bool HYFileRepository::isOnClipboard(const QString& name) const {
    return std::ranges::any_of(onClipboard_,
                               [&](const QString& one) { return name == one || name.startsWith(one + '.'); });
}

bool HYFileRepository::isNamedAnywhere(const QString& name) const {
    return std::ranges::any_of(named_, [end = '/' + name](const QString& copy) { return copy.endsWith(end); });
}

// For an untitled show in any package, as it may just get its first one.
bool HYFileRepository::mayOthersNeed(const QString& name, const QString& package) const {
    std::lock_guard lock(fileReferencesLock_);
    if (isOnClipboard(name)) return true;
    return package.isEmpty() ? isNamedAnywhere(name) : named_.contains(pathInPackage(package, name));
}

void HYFileRepository::clipboardMayNeed(const QString& identifier) {
    std::lock_guard lock(fileReferencesLock_);
    onClipboard_.insert(identifier);
}

void HYFileRepository::finishRemoving() {
    for (const auto end = Clock::now() + LongestRemoval; removals > 0 && Clock::now() < end;)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

void HYFileRepository::keepCopiesFor(const QString& path) {
    std::lock_guard lock(folderMutex_);
    for (WorkingFolderClaim& claim : claims_) claim.keepFor(path);
}

void HYFileRepository::takeOverCopies(const QVariantMap& paths) {
    std::lock_guard lock(folderMutex_);
    for (const QString& folder : WorkingFolderClaim::foldersOf(paths))
        if (QFileInfo(folder).isDir()) claims_.emplace_back(folder);
    leftCopies_ = paths;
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

Ref<HYFileReference> HYFileRepository::addFileReferenceWithFileURL(const QUrl& url, HYFileReferenceMode mode) {
    const auto known = fileReferenceForIdentifier(QFileInfo(url.toLocalFile()).completeBaseName());
    if (known && known->ownCopy() == url) return known;
    auto reference = make<HYFileReference>(refOf(this), url, mode);
    add(reference);
    return reference;
}

Ref<HYFileReference> HYFileRepository::addFileReferenceWithData(const QByteArray& data, const QString& filename) {
    const auto folder = isPlainFileName(filename) ? workingFolder() : posixError(EINVAL, filename);
    if (!folder) return nullptr;
    const auto reference = HYFileReference::withDictionaryRepresentation(
        refOf(this), {{"identifier", UUIDString()},
                      {"originalURL", QUrl::fromLocalFile("/From/Data/File/" + filename).toString(QUrl::FullyEncoded)},
                      {"filename", filename},
                      {"referenceMode", qint64(HYFileReferenceModeCopiedIntoDocument)}});
    const QString path = *folder + '/' + reference->filenameInBundle();
    if (!writeFileAtomically(path, data)) return nullptr;
    reference->UTI = typeIdentifierOfFile(path);
    reference->ownCopy = QUrl::fromLocalFile(path);
    reference->checkFileStatus();
    add(reference);
    return reference;
}

// ---- Copies

// Many systems empty the temporary folder when they start, and what a crash leaves must outlast that.
Result<QString> HYFileRepository::workingFolder() {
    std::lock_guard lock(folderMutex_);
    if (!tempFolder_.isEmpty()) return tempFolder_;
    const QString own = applicationSupportFolder() + "/Working Copies";
    const QString general = makePrivateFolder(own) ? own : temporaryFolder();
    const QString folder = general + '/' + UUIDString();
    Queue::global().async([general] { WorkingFolderClaim::removeAbandonedFolders(general); });
    if (!makePrivateFolder(folder)) return posixError(errno, folder);
    claims_.emplace_back(folder);
    std::lock_guard briefly(fileReferencesLock_);
    return tempFolder_ = folder;
}

// Small files don't wait for long films, nor what is near for a disk that hangs, nor one disk or package for another.
Queue HYFileRepository::queueForCopying(const QString& path, const QString& package, qint64 bytes) {
    constexpr qint64 small = 32 << 20;
    const QByteArray disk = farMountPath(path);
    std::lock_guard lock(fileReferencesLock_);
    Queue& queue = queues_[package.toUtf8() + '\n' + (disk.isEmpty() && bytes > small ? QByteArray("films") : disk)];
    if (!queue) queue = Queue(QStringLiteral("Files into a show"), Queue::Serial, Queue::Quality::Utility);
    return queue;
}

void HYFileRepository::takeCopy(const QString& path, const QString& name, qint64 bytes,
                                const std::weak_ptr<MediaCopy>& held,
                                std::function<void(const Result<QString>&)> done) {
    const QString package = documentURL().toLocalFile(), note = noteOfCopying(name, package);
    queueForNotes().async([=] { noteCopying(note, path); }); // its turn to be copied may come much later
    queueForCopying(path, package, bytes).async([=, self = refOf(this)] {
        const auto copy = self->putCopy(path, package, name, held);
        const bool goesOnLater = !copy && self->mayOthersNeed(name, package);
        queueForNotes().async([=] {
            noteEndOfCopying(note, goesOnLater);
            Queue::main().async([done, copy] { done(copy); });
        });
    });
}

// Puts it straight into the package. Where that can't be written, has another file of that name or has gone meanwhile,
// a save has to do it.
Result<QString> HYFileRepository::putCopy(const QString& path, const QString& package, const QString& name,
                                          const std::weak_ptr<MediaCopy>& held) {
    const auto report = [&](qint64 bytes) {
        const auto wanted = held.lock();
        if (wanted) wanted->copied = bytes;
        return wanted && !isClosed_;
    };
    if (const auto wanted = held.lock()) wanted->hasBegun = true;
    if (!report(0)) return posixError(ECANCELED, path);
    if (QFileInfo(package).isDir()) {
        const QString inPackage = pathInPackage(package, name);
        const auto copied = copyMedium(path, inPackage, report);
        if (copied) {
            std::lock_guard lock(fileReferencesLock_);
            placed_.insert(inPackage);
        }
        if (copied && (isClosed_ || held.expired()) && !mayOthersNeed(name, package)) { // a flush can't be interrupted
            removeUnlessNamed(inPackage);
            return posixError(ECANCELED, path);
        }
        const auto failedWith = [&](int number) { return copied.error().is(PosixErrorDomain, number); };
        if (copied || (failedWith(EEXIST) && isCopyOf(inPackage, path))) return inPackage;
        if (std::ranges::none_of(std::array{EEXIST, EACCES, EPERM, EROFS}, failedWith) && QFileInfo(package).isDir())
            return copied.error();
    }
    TRY(const auto folder, workingFolder());
    const QString copy = uniquePath(folder + '/' + name, "_", 1);
    TRY(copyItem(path, copy, report));
    return copy;
}

// ---- Saving and reading

// Each package has copies of its own. Those into the one before go on while a save waits for them, and one that has
// begun for an untitled show serves its first package.
void HYFileRepository::moveTo(const QUrl& url) {
    for (const auto& reference : allReferences()) reference->documentWillMoveTo(url);
    std::unique_lock lock(fileReferencesLock_);
    const QUrl before = std::exchange(documentURL_, url);
    lock.unlock();
    if (before == url) return;
    for (const auto& reference : allReferences())
        if (const auto copy = reference->copyUnderWay(); copy && !(before.isEmpty() && copy->hasBegun))
            reference->takeCopyOf(reference->fileURL());
}

void HYFileRepository::documentDidChangeFileURL(const QUrl& url) {
    const QString before = documentURL().toLocalFile();
    const auto placeNow = [&](const QString& copy) {
        return liesIn(copy, before) ? url.toLocalFile() + copy.mid(before.size()) : copy;
    };
    if (!before.isEmpty()) followOriginals(before, url.toLocalFile());
    moveTo(url);
    for (const auto& reference : allReferences())
        if (const QString copy = reference->ownCopy().toLocalFile(); liesIn(copy, before))
            reference->useOwnCopy(QUrl::fromLocalFile(placeNow(copy)));
    std::lock_guard lock(fileReferencesLock_);
    for (QSet<QString>* copies : {&placed_, &named_})
        for (const QString& copy : std::exchange(*copies, {})) copies->insert(placeNow(copy));
}

// Films may have been moved with the show, by themselves or in a folder around all: then they have gone from their
// place and lie, seen from the show, where they did. Only those on its disk can have come along.
void HYFileRepository::followOriginals(const QString& packageBefore, const QString& packageNow) {
    using Places = QHash<QString, QString>; // where they were, and where they would be now
    const QByteArray disk = farMountPath(packageBefore);
    Places places;
    for (const auto& reference : allReferences()) {
        const QString original = reference->pathOfOriginal();
        const QString way = relativePathRepresentationToPath(original, packageBefore);
        if (!way.isEmpty() && !way.startsWith('/') && farMountPath(original) == disk)
            places.insert(original, QDir::cleanPath(packageNow + '/' + way));
    }
    const auto look = [places] {
        Places moved;
        for (const auto& [before, now] : places.asKeyValueRange())
            if (!QFileInfo::exists(before) && QFileInfo::exists(now)) moved.insert(before, now);
        return moved;
    };
    const auto follow = [weak = weakOf(this)](const Places& moved) {
        const auto self = weak.lock();
        if (!self || moved.isEmpty()) return;
        for (const auto& reference : self->allReferences())
            if (const QString place = moved.value(reference->pathOfOriginal()); !place.isEmpty())
                reference->originalDidMove(place);
    };
    if (const auto moved = lookAtFile(packageBefore, briefPatience, look, follow)) follow(*moved);
}

void HYFileRepository::documentWasSaved(const QUrl& url, const QList<PackageMedium>& media) {
    moveTo(url);
    const QString working = tempFolderURL().toLocalFile();
    QStringList saved;
    for (const PackageMedium& medium : media) {
        const auto reference = fileReferenceForIdentifier(medium.identifier);
        if (!reference || reference->ownCopy().toLocalFile() != medium.path) continue; // it has another one since
        if (medium.path.isEmpty() && reference->copyUnderWay()) continue;              // or gets one
        if (medium.isOnItsWay) {
            if (reference->referenceMode() == HYFileReferenceModeCopiedIntoDocument)
                reference->takeCopyOf(reference->fileURL());
            continue;
        }
        const QString place = pathInPackage(url.toLocalFile(), medium.name);
        if (place == medium.path) continue;
        reference->useOwnCopy(QUrl::fromLocalFile(place));
        if (liesIn(medium.path, working)) saved.append(medium.path);
    }
    // One save later, when no recovery copy names them any more.
    for (const QString& path : std::exchange(savedCopies_, saved)) removeInBackground(path);
}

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
        const QString name = reference->filenameInBundle(), copy = reference->ownCopy().toLocalFile();
        stored.copies.append({.identifier = identifier,
                              .name = name,
                              .filename = reference->filename(),
                              .path = copy,
                              .original = reference->wasChosenHere ? reference->originalToRead() : QString(),
                              .isOnItsWay = copy.isEmpty() && reference->copyUnderWay()});
    }
    return stored;
}

void HYFileRepository::documentWillName(QList<PackageMedium>& media, const QString& package) {
    QSet<QString> wanted;
    {
        std::lock_guard lock(fileReferencesLock_);
        wanted = onClipboard_;
        for (const PackageMedium& medium : std::as_const(media)) {
            wanted.insert(medium.identifier);
            named_.insert(pathInPackage(package, medium.name));
        }
    }
    for (const auto& reference : allReferences())
        if (!wanted.contains(reference->identifier())) reference->endCopying();
    for (PackageMedium& medium : media)
        if (medium.path.isEmpty() && !medium.isOnItsWay && !medium.original.isEmpty())
            medium.isOnItsWay = fileReferenceForIdentifier(medium.identifier)->checkFileStatus() != HYFileStatusMissing;
}

bool HYFileRepository::isTakingCopies() const {
    return std::ranges::any_of(allReferences(), [](const auto& one) { return one->copyUnderWay() != nullptr; });
}

void HYFileRepository::addFileReferencesFromPropertyList(const QVariantList& list, const QUrl& originalDocumentURL) {
    const QString document = documentURL().toLocalFile(), package = originalDocumentURL.toLocalFile();
    for (const QVariant& entry : list) {
        // Those of a template lead from there, those of a recovery copy from the document that it is of.
        const QVariantMap stored = document.isEmpty() ? seenFrom(document, entry.toMap(), package) : entry.toMap();
        const auto reference = addStoredReference(stored, false);
        if (!reference) continue;
        {
            std::lock_guard lock(fileReferencesLock_);
            named_.insert(pathInPackage(document, reference->filenameInBundle()));
        }
        findStoredCopy(*reference, package);
    }
}

void HYFileRepository::addPastedFileReference(QVariantMap pasted) {
    const auto takePath = [&](const char* key) { return QUrl(pasted.take(key).toString()).toLocalFile(); };
    const QString copy = takePath("ownCopy"), package = takePath("DocumentPath"),
                  document = documentURL().toLocalFile();
    const bool wasChosenHere = pasted.take("wasChosenHere").toBool();
    const auto reference = addStoredReference(seenFrom(document, pasted, package), wasChosenHere);
    if (!reference) return;
    QStringList places; // the clipboard may be ahead of the last save, or behind it
    if (!copy.isEmpty()) places.append(copy);
    for (const QString& each : {package, document})
        if (!each.isEmpty()) places.append(pathInPackage(each, reference->filenameInBundle()));
    fetchCopy(*reference, places);
}

Ref<HYFileReference> HYFileRepository::addStoredReference(const QVariantMap& stored, bool wasChosenHere) {
    const auto reference = HYFileReference::withDictionaryRepresentation(refOf(this), stored);
    // Sources hold the reference that is here, so it is the one to be saved.
    if (!reference || fileReferenceForIdentifier(reference->identifier())) return nullptr;
    velaLog(LogLoading, 3, QStringLiteral("loaded reference:%1").arg(reference->description()));
    reference->wasChosenHere = wasChosenHere;
    add(reference);
    return reference->referenceMode() == HYFileReferenceModeCopiedIntoDocument ? reference : nullptr;
}

void HYFileRepository::findStoredCopy(HYFileReference& reference, const QString& package) {
    const QString name = reference.filenameInBundle(), document = documentURL().toLocalFile();
    const QString left = leftCopies_.value(name).toString();
    const bool wasOnItsWay = !left.isEmpty() ? !QFileInfo(left).fileName().startsWith(reference.identifier())
                                             : wasBeingCopied(reference) && copyInPackage(document, name).isEmpty();
    if (wasOnItsWay) { // when the program ended
        reference.wasChosenHere = true;
        return fetchCopy(reference, {});
    }
    if (isReadableFile(left)) return reference.useOwnCopy(QUrl::fromLocalFile(left));
    // Also when it can't be read now: its disk may be silent, or it is still on its way from another computer.
    if (!document.isEmpty())
        return reference.useOwnCopy(QUrl::fromLocalFile(pathInPackage(document, name)), playingPatience);
    fetchCopy(reference, package.isEmpty() ? QStringList() : QStringList{pathInPackage(package, name)});
}

// What comes from another show, or from a template, is linked where that takes but a moment. Else it is used where it
// lies until it has been copied.
void HYFileRepository::fetchCopy(HYFileReference& reference, const QStringList& places) {
    const auto found = std::ranges::find_if(
        places, [](const QString& path) { return presenceOfCopy(path, briefPatience) != FilePresence::Missing; });
    if (found == places.end()) {
        const bool hasOriginal = reference.checkFileStatus() != HYFileStatusMissing;
        if (hasOriginal && reference.wasChosenHere) return reference.takeCopyOf(reference.fileURL());
        return reference.useOwnCopy(QUrl::fromLocalFile(places.value(0))); // it may come back
    }
    if (liesIn(*found, documentURL().toLocalFile())) return reference.useOwnCopy(QUrl::fromLocalFile(*found));
    const auto folder = isFarFile(*found) ? posixError(EXDEV, *found) : workingFolder();
    const QString link = folder ? uniquePath(*folder + '/' + reference.filenameInBundle(), "_", 1) : QString();
    if (folder && linkItem(*found, link)) return reference.useOwnCopy(QUrl::fromLocalFile(link));
    reference.useOwnCopy(QUrl::fromLocalFile(*found));
    reference.takeCopyOf(reference.fileURL());
}

} // namespace vela
