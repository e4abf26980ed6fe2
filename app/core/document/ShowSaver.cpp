#include "app/core/document/ShowSaver.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/document/ShowGatherer.h"
#include "app/core/document/ShowRecovery.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/data/FileLooks.h"
#include "platform/data/SealedTexts.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/Alert.h"

namespace vela {

namespace {

constexpr Seconds BetweenLooks(0.1);
constexpr auto LongestStandstill = std::chrono::seconds(10);

bool mayReplaceOtherChanges(const QString& name) {
    Alert alert(QStringLiteral("The document \"%1\" has been changed by another program.").arg(name),
                "If you save now, those changes are lost. To keep both, cancel and choose Save As.",
                {"Cancel", "Save Anyway"});
    alert.style = Alert::Critical;
    return alert.runModal() == Alert::SecondButton;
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

void ShowSaver::begin(const SaveRef& save) {
    grewAt_ = Clock::now();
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
    waitForCopies(save);
}

void ShowSaver::waitForCopies(const SaveRef& save) {
    const auto document = refOf(&document_);
    if (document->isClosed()) return end(save, posixError(ECANCELED, save->package.path()));
    progress_ = std::make_shared<MediaProgress>();
    const bool isTaking = document->fileRepository->isTakingCopies(progress_.get());
    if (!progressTimer_.isActive()) progressTimer_ = Timer(Queue::main(), Seconds(0.25), [this] { showProgress(); });
    if (std::exchange(copiedBytes_, progress_->copied) != progress_->copied) grewAt_ = Clock::now();
    if (!isTaking || Clock::now() - grewAt_ > LongestStandstill) return write(save);
    Queue::main().after(BetweenLooks, [this, document, save] { waitForCopies(save); });
}

void ShowSaver::write(const SaveRef& save) {
    progress_ = std::make_shared<MediaProgress>();
    queue_.async([this, document = refOf(&document_), save, contents = gather(*save), progress = progress_] {
        const auto stored = save->package.store(contents, *progress);
        QByteArray fingerprint;
        Block followDocument;
        if (stored && save->operation && save->operation != HYDocument::SaveTo) {
            fingerprint = save->package.fingerprint();
            followDocument =
                document->fileRepository->followDocument(QUrl::fromLocalFile(save->package.path()), contents.media);
        }
        Queue::main().async([this, document, save, stored, fingerprint, followDocument] {
            if (save->isInPlace && stored.error().is(PosixErrorDomain, ESTALE)) {
                save->isInPlace = false; // now it may replace whatever is there
                const bool goesOn = !document->isClosed() && mayReplaceOtherChanges(save->package.name());
                return goesOn ? waitForCopies(save) : end(save, posixError(ECANCELED, save->package.path()));
            }
            if (followDocument && !document->isClosed()) adopt(*save, fingerprint, followDocument);
            end(save, stored);
        });
        if (const auto sealed = SealedTexts::settle(); stored && !sealed) reportLostPasswords(sealed.error());
    });
}

ShowContents ShowSaver::gather(Save& save) {
    if (!save.operation)
        return ShowGatherer(document_, document_.stored(), save.package).gatherTemplate(save.description);
    const bool isAnotherShow = save.operation == HYDocument::SaveTo ||
                               (save.operation == HYDocument::SaveAs && !document_.fileURL().isEmpty());
    save.identifier = isAnotherShow ? Show::newUniqueIdentifier() : document_.uniqueIdentifier();
    if (auto& title = document_.showController->showMetadata->title; title().isEmpty()) {
        const UndoDisabled noUndo(document_.undo);
        title = save.package.name();
    }
    ShowContents contents = ShowGatherer(document_, document_.stored(), save.package).gatherShow(save.identifier);
    if (save.isInPlace) contents.replacedShow = fingerprint_;
    if (save.operation != HYDocument::SaveTo)
        document_.forgetChanges(); // what is changed from now on is not in this save
    return contents;
}

void ShowSaver::adopt(const Save& save, const QByteArray& fingerprint, const Block& followDocument) {
    fingerprint_ = fingerprint;
    document_.uniqueIdentifier = save.identifier;
    document_.fileURL = QUrl::fromLocalFile(save.package.path());
    followDocument();
}

void ShowSaver::end(SaveRef save, const Result<void>& result) {
    const auto document = refOf(&document_);
    const bool hasGathered = save->identifier != 0;
    if (!result && hasGathered && save->operation != HYDocument::SaveTo)
        document->undo->updateChangeCountWithNonUndoableChange();
    saves_.pop_front();
    if (saves_.empty()) {
        progressTimer_ = {};
        document->savingProgress = HYDocument::NotSaving;
    }
    document->recovery().update();
    if (!saves_.empty()) begin(saves_.front()); // first, as the completion may ask the user or save once more
    save->completion(result);
}

void ShowSaver::showProgress() {
    const qint64 total = progress_->total;
    document_.savingProgress = total > 0 ? std::min(1.0, double(progress_->copied) / double(total)) : 0;
}

bool ShowSaver::finishWriting() const {
    int silence = 0;
    while (!endsInTime(queue_, Seconds(1))) {
        silence = isDiskSilent() ? silence + 1 : 0;
        if (silence == LongestSilence) return false;
    }
    return true;
}

bool ShowSaver::isDiskSilent() const {
    return isSaving() && isSilentFile(saves_.front()->package.path());
}

} // namespace vela
