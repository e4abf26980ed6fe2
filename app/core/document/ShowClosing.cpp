#include "app/core/document/ShowClosing.h"

#include "app/core/document/HYDocument.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/document/ShowQuestions.h"
#include "app/core/document/ShowRecovery.h"
#include "app/core/document/ShowSaver.h"
#include "platform/threads/ThreadChecks.h"

#include <QProgressBar>

namespace vela {

namespace {
constexpr Seconds BetweenLooks(0.25);
const QLatin1String AboutCopy("\n\nIf you can't wait, a copy is kept on this computer, and offered when velaCast is "
                              "started again. Keep the originals of files that are still being copied.");
} // namespace

void ShowClosing::ask(Purpose purpose, Answer then) {
    requireMainThread();
    if (purpose_ == Revert && purpose != Revert) finish(false);
    waiting_.push_back(std::move(then));
    if (waiting_.size() > 1) return;
    purpose_ = purpose;
    mayEnd_ = {};
    mayLoseChanges_ = mayLeaveSave_ = false;
    document_.saver().leave(false); // the user may have cancelled the quitting for which a copy was kept
    document_.recovery().askAnew();
    document_.commands()->finalizeUserInput();
    goOn();
}

template <typename Handler> auto ShowClosing::whileAsking(Handler handler) {
    return [this, document = refOf(&document_), round = round_, handler](auto... values) {
        if (round == round_) handler(values...);
    };
}

void ShowClosing::finish(bool mayClose) {
    const auto document = refOf(&document_);
    ++round_;
    stopWatching();
    for (const Answer& answer : std::exchange(waiting_, {})) answer(mayClose);
}

void ShowClosing::goOn() {
    if (document_.isClosed()) return finish(true);
    const bool isSaving = document_.saver().isSaving();
    if (isSaving && !mayLeaveSave_) return watchSaving([this] { goOn(); });
    if (const RunningParts running(document_); !mayEnd_.covers(running))
        return document_.askWhetherToGoOffAir(whileAsking([this, running](bool may) {
            mayEnd_ = running;
            may ? goOn() : finish(false);
        }));
    if (isSaving) return leaveSave();
    if (mayLoseChanges_) return finish(true);
    if (purpose_ == Revert && document_.hasUnsavedChanges()) return askAboutReverting();
    if (document_.clearDocumentChangesIfAllowed() || !document_.hasUnsavedChanges()) return finish(true);
    askAboutChanges();
}

void ShowClosing::askUser(const Alert& alert, const std::function<void(int)>& answered) {
    document_.questions().ask(alert, whileAsking(answered), this);
}

void ShowClosing::askAboutChanges() {
    const Alert alert(
        QStringLiteral("Do you want to save the changes made to the document \"%1\"?").arg(document_.displayName()),
        document_.saver().isDeleted()
            ? "It has been deleted or moved away. Unless you have it elsewhere, all of it will be lost if you "
              "don't save it."
            : "Your changes will be lost if you don't save them.",
        {document_.fileURL().isEmpty() ? "Save…" : "Save", "Cancel", "Don't Save"});
    askUser(alert,
            [this](int answer) { answer == Alert::FirstButton ? save() : loseChanges(answer == Alert::ThirdButton); });
}

void ShowClosing::askAboutReverting() {
    const Alert alert(
        QStringLiteral("Do you want to revert the document \"%1\" to the saved version?").arg(document_.displayName()),
        "Your current changes will be lost.", {"Revert", "Cancel"});
    askUser(alert, [this](int answer) { loseChanges(answer == Alert::FirstButton); });
}

void ShowClosing::loseChanges(bool may) {
    mayLoseChanges_ = may;
    may ? goOn() : finish(false);
}

void ShowClosing::save() {
    watchSaving({});
    // The show may be changed while it is saved, so all is looked at anew.
    document_.saveDocument(HYDocument::Save, whileAsking([this](bool isSaved) {
                               stopWatching();
                               isSaved ? goOn() : finish(false);
                           }));
}

// ---- While a save is under way

void ShowClosing::watchSaving(std::function<void()> ended) {
    saveEnded_ = std::move(ended);
    silence_ = Seconds(0);
    looks_ = Timer(Queue::main(), BetweenLooks, [this] { lookAtSave(); });
}

void ShowClosing::stopWatching() {
    looks_ = {};
    saveEnded_ = {};
    Alert::withdraw(std::exchange(progress_, {}));
    document_.questions().withdraw(this);
}

void ShowClosing::lookAtSave() {
    const auto document = refOf(&document_);
    const ShowSaver& saver = document->saver();
    if (saveEnded_ && !saver.isSaving()) {
        const auto ended = saveEnded_;
        stopWatching();
        return ended();
    }
    if (document->questions().isAsking()) return Alert::withdraw(std::exchange(progress_, {}));
    if (const double saved = document->savingProgress(); saved != HYDocument::NotSaving) showProgress(saved);
    silence_ = std::min(silence_ + BetweenLooks, saver.diskSilence());
    if (silence_ < Seconds(ShowSaver::LongestSilence)) return;
    silence_ = Seconds(0);
    askAboutSilentDisk();
}

void ShowClosing::showProgress(double saved) {
    QWidget* window = document_.questions().window();
    if (!progress_ && window) {
        Alert alert(
            QStringLiteral("Saving \"%1\"…").arg(document_.displayName()),
            (purpose_ == Revert ? "You can revert it as soon as it is saved." : "It closes as soon as it is saved.") +
                AboutCopy,
            {"Cancel", textOfKeeping()});
        alert.style = Alert::Informational;
        alert.accessoryView = new QProgressBar;
        progress_ = alert.beginSheet(window, whileAsking([this](int answer, bool) {
                                         answer == Alert::SecondButton ? keepCopy() : finish(false);
                                     }));
    }
    if (auto* bar = progress_ ? progress_->findChild<QProgressBar*>() : nullptr) bar->setValue(int(saved * 100));
}

void ShowClosing::askAboutSilentDisk() {
    Alert::withdraw(std::exchange(progress_, {}));
    const Alert alert(
        QStringLiteral("The document \"%1\" is not saved yet, since a disk doesn't answer.")
            .arg(document_.displayName()),
        QStringLiteral("Saving goes on as soon as the disk answers. Until then the document stays open.") + AboutCopy,
        {"Wait", "Cancel", textOfKeeping()});
    askUser(alert, [this](int answer) {
        if (answer == Alert::SecondButton) finish(false);
        if (answer == Alert::ThirdButton) keepCopy();
    });
}

QString ShowClosing::textOfKeeping() const {
    return QStringList{"Close and Keep a Copy", "Quit and Keep a Copy", "Revert and Keep a Copy"}[purpose_];
}

void ShowClosing::keepCopy() {
    if (!document_.saver().isSaving()) return; // it has just ended, and all goes on
    mayLeaveSave_ = true;
    ++round_; // the end of the save is no answer any more
    stopWatching();
    goOn();
}

void ShowClosing::leaveSave() {
    document_.saver().leave(true);
    const bool isKept = document_.recovery().keep();
    document_.saver().leave(isKept);
    if (!isKept) document_.questions().ask({"No copy could be kept.", "The document stays open."}, [](int) {});
    finish(isKept);
}

} // namespace vela
