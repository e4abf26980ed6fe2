#include "app/core/document/RecoveryOffers.h"

#include "app/core/document/FormatCheck.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/document/RecoveryCopy.h"
#include "app/core/document/ShowQuestions.h"
#include "app/core/document/ShowSaver.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/threads/Log.h"
#include "platform/ui/Alert.h"

#include <QLocale>
#include <algorithm>

namespace vela {

namespace {

constexpr Seconds BetweenLooks(0.25); // at whether shows are still being opened

HYDocumentController& shows() {
    return HYDocumentController::sharedDocumentController();
}

const QString DiscardAll = QStringLiteral("Discard All");

// Whether the show was saved after this copy was kept, as after "Not Now", or after a later copy was opened. A disk
// that is slow to answer is not waited for.
bool wasSavedSince(const RecoveryCopy& copy) {
    if (copy.document.isEmpty()) return false;
    const ShowPackage stored(copy.document.toLocalFile());
    const auto look = [stored] { return stored.fingerprint(); };
    const auto leaveLateAnswer = [](const QByteArray&) {};
    const QByteArray found = lookAtFile(stored.path(), briefPatience, look, leaveLateAnswer).value_or(QByteArray());
    return !found.isEmpty() && found != copy.fingerprint;
}

// `older`: how many more there are of its show.
Alert questionAbout(const RecoveryCopy& copy, qsizetype older) {
    // A copy that can't be read stays where it is, since its media belong to that place.
    if (!copy.isReadable) {
        Alert alert(
            "velaCast ended before the changes to a show were saved.",
            QStringLiteral("What was kept of them can't be read. It lies in \"%1\".").arg(pathWithTilde(copy.folder)),
            {"Keep", "Discard"});
        alert.cancelButton = 0;
        return alert;
    }
    Alert alert(QStringLiteral("velaCast ended before the changes to \"%1\" were saved.").arg(copy.name()),
                QStringLiteral("They were kept, up to %1.").arg(QLocale().toString(copy.changed, QLocale::ShortFormat)),
                {"Open", "Not Now", "Discard"});
    alert.setDefaultButtonIndex(0, 1);
    if (older > 0) {
        alert.informativeText += older == 1 ? QStringLiteral(" So were those of the time before.")
                                            : QStringLiteral(" So were those of %1 earlier times.").arg(older);
        alert.buttons.append(DiscardAll);
    }
    if (!wasSavedSince(copy)) return alert;
    alert.informativeText += QStringLiteral(" The show has been saved since.");
    alert.defaultButton = 1; // whoever just presses Return wants it as it is now
    return alert;
}

Alert questionAboutOlderState(const RecoveryCopy& copy) {
    Alert alert(
        QStringLiteral("\"%1\" was saved after these changes were kept.").arg(copy.name()),
        QStringLiteral("They are of %1. If you open them, that older state takes the place of the open document, "
                       "with the layers that are live. What was saved stays until you save again.")
            .arg(QLocale().toString(copy.changed, QLocale::ShortFormat)),
        {"Cancel", "Open Older State"});
    alert.style = Alert::Critical;
    return alert;
}

void open(const RecoveryCopy& copy) {
    const auto read = [copy] { return HYDocument::withRecoveryCopy(copy); };
    const auto stored = copy.document.isEmpty() ? nullptr : shows().documentForURL(copy.document);
    if (!stored) return shows().openDocument(copy.document, read, HYDocumentController::presentFailure);
    const auto ask = [](HYDocument& show, HYDocument::Answer then) { show.canCloseDocument(std::move(then)); };
    const auto done = [=](const Ref<HYDocument>& opened, bool wasOpen, const Error& error) {
        if (!opened && !error && stored->isClosed()) return open(copy); // its place is free by now
        HYDocumentController::presentFailure(opened, wasOpen, error);
    };
    const auto takePlace = [=] {
        ask(*stored, [=](bool mayClose) {
            if (mayClose && !stored->isClosed()) shows().replaceDocument(stored, ask, read, done);
        });
    };
    if (stored->saver().fingerprint() == copy.fingerprint) return takePlace();
    stored->questions().ask(questionAboutOlderState(copy), [takePlace](int answer) {
        if (answer == Alert::SecondButton) takePlace();
    });
}

bool areOfOneShow(const RecoveryCopy& one, const RecoveryCopy& other) {
    return !one.document.isEmpty() && one.document == other.document;
}

// Asks about these copies, one after the other. Where nobody sits, each restart may leave one of the same show: whoever
// comes decides about the latest, and need not go through all of them.
void offer(QList<RecoveryCopy> copies, const QList<RecoveryCopy>& wanted = {}) {
    // Opened when all is answered: the first show's window would take the keyboard from the next question.
    if (copies.isEmpty()) {
        for (const RecoveryCopy& copy : wanted) open(copy);
        return;
    }
    // The windows of shows that are being opened would hide the question.
    if (shows().isOpening()) return Queue::main().after(BetweenLooks, [=] { offer(copies, wanted); });
    const RecoveryCopy copy = copies.takeFirst();
    QList<RecoveryCopy> older, others;
    for (const RecoveryCopy& each : std::as_const(copies)) (areOfOneShow(each, copy) ? older : others).append(each);
    Alert alert = questionAbout(copy, older.size());
    logMessage(alert.messageText + ' ' + alert.informativeText);
    if (!hasDisplay()) return offer(copies, wanted);
    alert.beginSheet(windowOfOpener(), [=, buttons = alert.buttons](int answer, bool) {
        const QString chosen = buttons.value(answer - Alert::FirstButton);
        const auto discard = [](const RecoveryCopy& each) {
            Queue::global(Queue::Quality::Utility).async([each] { each.remove(); }); // with its films
        };
        if (chosen == "Discard" || chosen == DiscardAll) discard(copy);
        if (chosen == DiscardAll) std::ranges::for_each(older, discard);
        offer(chosen == "Discard" ? copies : others, chosen == "Open" ? wanted + QList{copy} : wanted);
    });
}

} // namespace

void RecoveryOffers::begin() {
    QList<RecoveryCopy> copies = RecoveryCopy::left();
    std::ranges::stable_sort(copies, std::ranges::greater(), &RecoveryCopy::changed);
    offer(copies);
}

} // namespace vela
