#include "app/core/document/ShowSaver.h"

#include "app/base/files/HYFileRepository.h"
#include "app/base/shell/events/Troubles.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/document/RecentShows.h"
#include "app/core/document/ShowChanges.h"
#include "app/core/document/ShowGatherer.h"
#include "app/core/document/ShowQuestions.h"
#include "app/core/document/ShowRecovery.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/show/HYShowController.h"
#include "platform/data/FileLooks.h"
#include "platform/data/SealedTexts.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/Alert.h"

#include <QFileInfo>
#include <filesystem>

namespace vela {

namespace {

constexpr Seconds BetweenLooks(0.1), BetweenReports(0.25), BetweenMoves(1), BetweenLooksAtStored(3);

bool isUnderWay(const PackageMedium& medium) {
    return medium.copy && !medium.copy->hasEnded;
}

Alert questionAboutOtherChanges(const QString& name) {
    Alert alert(QStringLiteral("The document \"%1\" has been changed by another program.").arg(name),
                "If you save now, those changes are lost. To keep both, cancel and choose Save As.",
                {"Cancel", "Save Anyway"});
    alert.style = Alert::Critical;
    return alert;
}

Alert noticeOfLostMedia(const QStringList& names) {
    Alert alert("One or more media files couldn't be saved to the document bundle.",
                "These files couldn't be saved to the document:\n\n" + names.join(", ") +
                    "\n\nPlease make a backup of the document, open it again and relocate the media file with the "
                    "Relocate option for each media source in the document that's missing.");
    alert.style = Alert::Critical;
    alert.holdsUp = false; // a film's copy may end while the show is on air
    return alert;
}

// Not what lies on a disk that only tells of errors, nor on a share that the desktop has let go.
bool isGone(const QString& path) {
    const auto isMissing = [](const QByteArray& place) {
        std::error_code error;
        return std::filesystem::status(place.toStdString(), error).type() == std::filesystem::file_type::not_found;
    };
    return isMissing(QFile::encodeName(path)) && !isMissing(farMountPath(path) + '/');
}

void reportLostPasswords(const Error& error) {
    Queue::main().async([error] {
        Alert alert("Passwords and stream keys couldn't be saved.",
                    error.localizedDescription() +
                        "\n\nThey stay in the open show, but will be missing when it is opened again. Once this is "
                        "solved, save the show again.");
        alert.style = Alert::Critical;
        alert.beginSheet(nullptr, [](int, bool) {});
    });
}

} // namespace

void ShowSaver::save(const QUrl& url, HYDocument::SaveOperation operation, Completion completion) {
    append({.package = ShowPackage(url.toLocalFile()),
            .operation = operation,
            .completion = std::move(completion),
            .isInPlace = operation == HYDocument::Save && url == document_.fileURL()});
}

void ShowSaver::saveAsTemplate(const QUrl& url, const QString& description, Completion completion) {
    append(
        {.package = ShowPackage(url.toLocalFile()), .description = description, .completion = std::move(completion)});
}

void ShowSaver::append(Save save) {
    requireMainThread();
    saves_.push_back(std::make_shared<Save>(std::move(save)));
    if (saves_.size() == 1) begin(saves_.front());
}

// Whoever saves elsewhere must not wait for a disk that hangs.
void ShowSaver::passSilentDisk() {
    const auto answers = [](const SaveRef& save) { return silenceOfFile(save->package.path()) < playingPatience; };
    const bool isHeldUp = saves_.size() > 1 && std::ranges::any_of(saves_, answers);
    silence_ = isHeldUp ? std::min(silence_ + BetweenReports, diskSilence()) : Seconds(0);
    if (silence_ < Seconds(LongestSilence)) return;
    silence_ = Seconds(0);
    end(saves_.front(), Error::describing(PosixErrorDomain, ETIMEDOUT, "Its disk doesn't answer."));
}

void ShowSaver::leave(bool leaves) {
    requireMainThread();
    for (const SaveRef& save : saves_) save->isLeft = leaves;
    for (const SaveRef& save : awaiting_) save->isLeft = leaves;
}

bool ShowSaver::hasLeft() const {
    const auto isLeft = [](const SaveRef& save) { return save->isLeft; };
    return std::ranges::any_of(saves_, isLeft) || std::ranges::any_of(awaiting_, isLeft);
}

void ShowSaver::giveUp() {
    const auto document = refOf(&document_);
    copiesTimer_ = {};
    for (const SaveRef& save : std::exchange(awaiting_, {})) save->completion({}); // but for the films it is written
    if (saves_.empty()) return stopProgress();
    const std::vector<SaveRef> others(saves_.begin() + 1, saves_.end());
    saves_.resize(1);
    end(saves_.front(), posixError(ECANCELED, saves_.front()->package.path()));
    for (const SaveRef& save : others) save->completion(posixError(ECANCELED, save->package.path()));
}

void ShowSaver::begin(const SaveRef& save) {
    followPackage(); // it may have been renamed just now
    if (save->isInPlace) save->package = ShowPackage(document_.fileURL().toLocalFile()); // after a "Save As"
    const QUrl url = QUrl::fromLocalFile(save->package.path());
    const auto there = save->isInPlace ? refOf(&document_) // its disk may be busy, and is not asked
                                       : HYDocumentController::sharedDocumentController().documentForURL(url);
    if (there.get() == &document_ && save->operation)
        save->operation = HYDocument::Save; // a copy in its own place is the show itself
    else if (there)                         // it would lose its files
        return end(save,
                   Error::describing(PosixErrorDomain, EBUSY,
                                     "A show of that name is open there. Close it first, or choose another name or "
                                     "place."));
    write(save);
}

void ShowSaver::write(const SaveRef& save) {
    const auto document = refOf(&document_);
    if (document->isClosed()) return end(save, posixError(ECANCELED, save->package.path()));
    startProgress();
    save->isAgain ? gatherAgain(*save) : gather(*save);
    const bool isShowsOwn = save->operation && save->operation != HYDocument::SaveTo;
    const bool isOpen = package_ && package_->isAt(save->package.path());
    queueFor(*save).async([=, this, progress = progress_] {
        const auto stored = save->package.store(save->contents, *progress);
        const auto opened = stored && isShowsOwn && !isOpen ? std::make_shared<OpenPackage>(save->package) : nullptr;
        Queue::main().async([=, this] {
            if (saves_.empty() || saves_.front() != save) { // it was given up
                const bool isThere = save->package.path() == document_.fileURL().toLocalFile();
                if (stored && isThere) fingerprint_ = *stored;
                return;
            }
            const bool isStale = stored.error().is(PosixErrorDomain, ESTALE);
            if (isStale && save->isAgain) return end(save, {}); // somebody else has saved since, with that film
            if (isStale && save->isInPlace && save->contents.replacedShow != fingerprint_) return write(save);
            if (isStale && save->isInPlace) return askAboutOtherChanges(save);
            if (stored.error().is(PosixErrorDomain, ENOENT) && save->isInPlace && !save->isAgain) {
                if (package_ && !package_->hasItsDisk()) // what is written there now would lie below it when it is back
                    return end(save, Error::describing(PosixErrorDomain, ENOENT,
                                                       "Its folder is not there. Is its disk connected?"));
                followPackage();
                if (save->package.path() == document_.fileURL().toLocalFile()) save->isInPlace = false; // it has gone
                return begin(save); // the user wants it back
            }
            if (!stored) return end(save, stored.error());
            save->contents.replacedShow = *stored; // if it is written again
            if (isShowsOwn && !document->isClosed()) adopt(*save, *stored, opened);
            if (!save->contents.lostMedia.isEmpty()) tellOfLostMedia(save->contents.lostMedia);
            end(save, {});
        });
        if (const auto sealed = SealedTexts::settle(); stored && !sealed) reportLostPasswords(sealed.error());
    });
}

const Queue& ShowSaver::queueFor(const Save& save) {
    Queue& queue = queues_[save.package.path()];
    if (!queue) queue = Queue(QStringLiteral("Saving"), Queue::Serial, Queue::Quality::UserInitiated);
    return queue;
}

void ShowSaver::askAboutOtherChanges(const SaveRef& save) {
    const auto document = refOf(&document_);
    save->isInPlace = false; // now it may replace whatever is there
    stopProgress();          // it stands still, and would lie over the question
    const auto answered = [this, document, save](int answer) {
        if (saves_.empty() || saves_.front() != save) return; // it was given up
        const bool goesOn = !document->isClosed() && answer == Alert::SecondButton;
        goesOn ? write(save) : end(save, posixError(ECANCELED, save->package.path()));
    };
    document->isClosed() ? answered(0)
                         : document->questions().ask(questionAboutOtherChanges(save->package.name()), answered);
}

void ShowSaver::tellOfLostMedia(const QStringList& names) {
    Alert::withdraw(notice_); // that of an earlier save
    notice_ = noticeOfLostMedia(names).beginSheet(document_.questions().window(), [](int, bool) {});
}

void ShowSaver::gather(Save& save) {
    ShowGatherer gatherer(document_, document_.stored(), save.package);
    if (!save.operation) return void(save.contents = gatherer.gatherTemplate(save.description));
    const bool isAnotherShow = save.operation == HYDocument::SaveTo ||
                               (save.operation == HYDocument::SaveAs && !document_.fileURL().isEmpty());
    save.identifier = isAnotherShow ? Show::newUniqueIdentifier() : document_.uniqueIdentifier();
    save.contents = gatherer.gatherShow(save.identifier);
    document_.fileRepository->documentWillName(save.contents.media, save.package.path());
    if (save.isInPlace) save.contents.replacedShow = fingerprint_;
    if (save.operation == HYDocument::SaveTo) return;
    save.onTheirWay.clear();
    save.contents.media.removeIf([&](const PackageMedium& medium) {
        if (medium.isOnItsWay) save.onTheirWay.append(medium);
        return medium.isOnItsWay;
    });
    document_.changes().setStored(save.contents.propertyList); // what is changed from now on is not in this save
}

// The same document, whatever has changed since, with the files that were on their way. What could not be copied is
// taken from its original.
void ShowSaver::gatherAgain(Save& save) const {
    ShowContents& contents = save.contents;
    contents.formerPackage = save.package.path();
    contents.media = std::exchange(save.onTheirWay, {});
    if (save.isInPlace) contents.latestFrame = document_.programRenderingEngine->latestFrame();
    QVariantList files = contents.propertyList.value("fileReferences").toList();
    for (PackageMedium& medium : contents.media) {
        const QUrl place = QUrl::fromLocalFile(pathInPackage(contents.formerPackage, medium.name));
        const auto reference = document_.fileRepository->fileReferenceForIdentifier(medium.identifier);
        if (medium.copy) medium.path = medium.copy->path;
        if (reference->ownCopy() == place) medium.path = place.toLocalFile(); // what is played is never replaced
        medium.isOnItsWay = false;
        for (QVariant& file : files) {
            QVariantMap entry = file.toMap();
            if (entry.value("identifier") != medium.identifier) continue;
            entry.insert("fileURL", place.toString(QUrl::FullyEncoded));
            file = entry;
        }
    }
    contents.propertyList.insert("fileReferences", files);
}

void ShowSaver::adopt(Save& save, const QByteArray& fingerprint, std::shared_ptr<OpenPackage> opened) {
    fingerprint_ = fingerprint;
    stored_ = {};
    isOutdated_ = isDeleted_ = false;
    document_.showController->troubles->withdraw("stored");
    if (opened) use(std::move(opened));
    if (document_.uniqueIdentifier() != save.identifier) document_.uniqueIdentifier = save.identifier;
    document_.fileURL = QUrl::fromLocalFile(save.package.path());
    document_.fileRepository->documentWasSaved(document_.fileURL(), save.contents.media + save.onTheirWay);
    followPackage(); // it may have been moved while it was written
    save.package = ShowPackage(document_.fileURL().toLocalFile());
}

void ShowSaver::end(SaveRef save, const Result<void>& result) {
    const auto document = refOf(&document_);
    const bool isShowsOwn = save->operation && save->operation != HYDocument::SaveTo,
               hasGathered = save->identifier != 0;
    if (!result && hasGathered && isShowsOwn) document->changes().setStored(std::nullopt);
    saves_.pop_front();
    const bool isOver = !result || save->isAgain || save->onTheirWay.isEmpty();
    if (result && isShowsOwn) // it has all that was written there before
        std::erase_if(awaiting_, [&](const SaveRef& before) {
            if (before->package.path() != save->package.path()) return false;
            save->completion = [first = before->completion, then = save->completion](const Result<void>& saved) {
                first(saved);
                then(saved);
            };
            return true;
        });
    if (!isOver) await(save);
    if (saves_.empty() && awaiting_.empty()) stopProgress();
    document->recovery().update();
    if (!saves_.empty()) begin(saves_.front()); // first, as a completion may ask the user or save once more
    if (isOver) save->completion(result);
}

void ShowSaver::await(const SaveRef& save) {
    holdCopies(*save);
    awaiting_.push_back(save);
    copiesTimer_ = Timer(Queue::main(), BetweenLooks, [this] { awaitCopies(); });
}

void ShowSaver::goOn() {
    if (document_.fileURL().isEmpty() || !document_.fileRepository->isTakingCopies()) return;
    const auto save = std::make_shared<Save>(Save{.package = ShowPackage(document_.fileURL().toLocalFile()),
                                                  .operation = HYDocument::Save,
                                                  .completion = [](const Result<void>&) {},
                                                  .isInPlace = true});
    gather(*save);
    if (!save->onTheirWay.isEmpty()) await(save);
}

// Those into the package that the show has now. They go on for as long as the save has them, whatever the show does.
void ShowSaver::holdCopies(Save& save) const {
    for (PackageMedium& medium : save.onTheirWay) {
        const auto reference = document_.fileRepository->fileReferenceForIdentifier(medium.identifier);
        medium.copy = reference->copyUnderWay();
        medium.path = reference->ownCopy().toLocalFile(); // if it is there already
    }
}

void ShowSaver::awaitCopies() {
    if (awaiting_.empty()) return void(copiesTimer_ = {});
    if (!saves_.empty()) return;
    if (document_.isClosed()) return giveUp();
    followPackage();
    startProgress();
    for (const SaveRef& save : awaiting_) {
        if (std::ranges::none_of(save->onTheirWay, isUnderWay)) return writeAgain(save);
        for (const PackageMedium& medium : std::as_const(save->onTheirWay)) {
            if (!medium.copy) continue;
            progress_->copied += medium.copy->copied;
            progress_->total += medium.copy->total;
        }
    }
}

// Into the same package as before. The show may have been saved elsewhere since; if that package was opened again, the
// other show looks after its films.
void ShowSaver::writeAgain(SaveRef save) {
    const QUrl url = QUrl::fromLocalFile(save->package.path());
    std::erase(awaiting_, save);
    saves_.push_back(save);
    save->isAgain = true;
    save->isInPlace = url == document_.fileURL();
    if (save->isInPlace) return write(save);
    save->operation = HYDocument::SaveTo;
    const auto documents = HYDocumentController::sharedDocumentController().documents();
    const bool isOpen = std::ranges::any_of(documents, [&](const auto& other) { return other->fileURL() == url; });
    isOpen ? end(save, {}) : write(save);
}

// ---- The package

void ShowSaver::didOpen(const ShowPackage& package, const QByteArray& fingerprint) {
    fingerprint_ = fingerprint;
    if (package.path().isEmpty()) return; // it was never saved
    const auto open = [package] { return std::make_shared<OpenPackage>(package); };
    if (const auto opened = lookAtFile(package.path(), playingPatience, open)) use(*opened);
}

void ShowSaver::use(std::shared_ptr<OpenPackage> package) {
    package_ = std::move(package);
    followTimer_ = Timer(Queue::main(), BetweenMoves, [this, weak = weakOf(&document_)] {
        if (const auto document = weak.lock(); document && saves_.empty()) followPackage();
    });
    storedTimer_ = Timer(Queue::main(), BetweenLooksAtStored, [this, weak = weakOf(&document_)] {
        if (const auto document = weak.lock(); document && saves_.empty()) lookAtStored();
    });
}

void ShowSaver::lookAtStored() {
    if (std::exchange(isLooking_, true)) return;
    const ShowPackage package(document_.fileURL().toLocalFile());
    // Films that a sync client or version control leaves out keep the folder there when the show is deleted. Another
    // folder in its place may just be filled.
    const QString place = package_->isAt(package.path()) ? package.documentPath() : package.path();
    const auto look = [package, place, before = stored_] {
        const QDateTime written = QFileInfo(package.documentPath()).lastModified().toUTC(); // the zone may change
        return Stored{written, written == before.written ? before.fingerprint : package.fingerprint(), isGone(place)};
    };
    Queue::global(Queue::Quality::Utility).async([weak = weakOf(&document_), package, look, known = fingerprint_] {
        const auto now = lookAtFile(package.path(), playingPatience, look);
        Queue::main().async([=] {
            if (const auto document = weak.lock()) document->saver().didLook(now, known);
        });
    });
}

// Whoever keeps a spare computer up to date copies the show there, also while it is open, and would go on air with the
// old one. What is not as it was at the look before may still be on its way. And who tidies up in the file manager may
// delete the show that is on air.
void ShowSaver::didLook(const std::optional<Stored>& now, const QByteArray& fingerprint) {
    isLooking_ = false;
    const bool wasSaved = !saves_.empty() || fingerprint != fingerprint_;
    if (!now || wasSaved || document_.isClosed()) return;
    const Stored before = std::exchange(stored_, *now);
    const bool isWhole = before.written == now->written;
    isOutdated_ = isWhole && !now->fingerprint.isEmpty() && now->fingerprint != fingerprint_;
    isDeleted_ = before.isGone && now->isGone && package_->hasItsDisk(); // not one that is just being renamed
    const auto troubles = document_.showController->troubles();
    if (!isOutdated_ && !isDeleted_) return troubles->withdraw("stored");
    const auto mend = [weak = weakOf(&document_), action = isDeleted_ ? "saveDocument:" : "revertDocumentToSaved:"] {
        if (const auto document = weak.lock()) document->perform(action, {});
    };
    if (isDeleted_)
        return troubles->tell("stored", {.text = "This show has been deleted or moved away",
                                         .advice = "It is still open here. Save it again unless you have it elsewhere.",
                                         .remedy = "Save",
                                         .mend = mend});
    troubles->tell("stored", {.text = "Another program has saved this show",
                              .advice = "It is open here as it was before.",
                              .remedy = "Revert to Saved",
                              .mend = mend});
}

// From the trash its media are still played, but the show stays where it was: the next save brings it back. Not while
// the package is being written.
void ShowSaver::followPackage() {
    const QString path = package_ && !document_.isClosed() ? package_->movedTo() : QString();
    if (path.isEmpty()) return;
    const QUrl url = QUrl::fromLocalFile(path);
    document_.fileRepository->documentDidChangeFileURL(url);
    const bool isInTrash = path.contains("/Trash/files/") || path.contains("/.Trash-");
    for (const SaveRef& save : awaiting_) {
        if (save->package.path() != document_.fileURL().toLocalFile()) continue;
        if (!isInTrash) save->package = ShowPackage(path);
        holdCopies(*save);
    }
    if (isInTrash) return;
    document_.fileURL = url;
    RecentShows::note(url);
}

void ShowSaver::startProgress() {
    progress_ = std::make_shared<MediaProgress>();
    if (!progressTimer_.isActive()) progressTimer_ = Timer(Queue::main(), BetweenReports, [this] { showProgress(); });
}

void ShowSaver::showProgress() {
    const qint64 total = progress_->total;
    document_.savingProgress = total > 0 ? std::min(1.0, double(progress_->copied) / double(total)) : 0;
    passSilentDisk();
}

void ShowSaver::stopProgress() {
    progressTimer_ = {};
    document_.savingProgress = HYDocument::NotSaving;
}

bool ShowSaver::finishWriting() {
    if (!saves_.empty() && saves_.front()->isLeft) {
        giveUp();
        return false;
    }
    Seconds silence(0);
    while (!saves_.empty() && !endsInTime(queueFor(*saves_.front()), Seconds(1))) {
        silence = std::min(silence + Seconds(1), diskSilence());
        if (silence >= Seconds(LongestSilence)) return false;
    }
    return true;
}

Seconds ShowSaver::diskSilence() const {
    if (!saves_.empty()) return silenceOfFile(saves_.front()->package.path());
    Seconds longest(0);
    for (const SaveRef& save : awaiting_)
        for (const PackageMedium& medium : std::as_const(save->onTheirWay))
            if (isUnderWay(medium))
                longest = std::max({longest, silenceOfFile(save->package.path()), silenceOfFile(medium.original)});
    return longest;
}

} // namespace vela
