#include "app/core/document/HYDocumentController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/shell/errors/HYError.h"
#include "app/base/shell/windows/NMProgressController.h"
#include "app/core/document/FormatCheck.h"
#include "app/core/document/RecoveryCopy.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/document/ShowPackage.h"
#include "app/core/document/ShowQuestions.h"
#include "app/core/document/ShowRecovery.h"
#include "app/core/document/ShowSaver.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/dispatch/HYOutputDispatcher.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/ShowAttachment.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/data/Bundle.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/data/UserDefaults.h"
#include "platform/frames/MediaTime.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/Try.h"
#include "platform/threads/Guard.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/Alert.h"
#include "platform/ui/windows/Stacking.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDeadlineTimer>
#include <QDir>
#include <QFile>
#include <QLocale>

namespace vela {

namespace {

const QString RecentDocumentsKey = QStringLiteral("HYRecentDocuments");
constexpr int MostRecentDocuments = 10;
constexpr Seconds LongestClosing(60);              // of what outputs write, when the application quits
constexpr Seconds LongestWaking(60);               // of the disk that a show lies on
constexpr Seconds BetweenLooks(0.25);              // at whether shows are still being opened
constexpr std::chrono::seconds LongestOpening(20); // of shows, when the application quits
constexpr std::chrono::seconds LongestCancelling(2);

// Notes whether the user works in a window while a show is opened, which then leaves the keyboard there.
class WorkElsewhere : public QObject {
public:
    WorkElsewhere() { qApp->installEventFilter(this); }
    bool hasBegun() const { return hasBegun_; }
    bool eventFilter(QObject* receiver, QEvent* event) override {
        const bool isPress = event->type() == QEvent::KeyPress || event->type() == QEvent::MouseButtonPress;
        if (isPress && receiver->isWindowType()) hasBegun_ = true;
        return false;
    }

private:
    bool hasBegun_ = false;
};

// Whoever was asked to open a show holds it until the show is there or has failed, also while its disk wakes up or the
// user is asked about its format.
const auto opening = std::make_shared<int>();

QString openingTitle(const QUrl& url) {
    return QStringLiteral("Opening document \"%1\"").arg(ShowPackage(url.toLocalFile()).name());
}

void prepareWindows(HYDocument& document) {
    if (!hasDisplay()) return;
    const UndoDisabled noUndo(document.undo);
    for (const auto& attachment : document.attachments()) attachment->prepareWindows();
}

// What a show may lose: what was on air or changed when the user agreed to that. Layers are switched until the end,
// which changes nothing that is stored.
class Agreement {
public:
    explicit Agreement(HYDocument& document) : isShowOnAir_(isOnAir(document)), outputs_(outputsOnAir(document)) {
        document.commands()->finalizeUserInput();
        const auto undo = document.undoManager();
        auto& center = NotificationCenter::shared();
        begun_ = center.observe(&document, UndoManagerDidOpenUndoGroupNotification, undo.get(),
                                [edits = edits_](Notification&) { edits->hasBegun = true; });
        ended_ = center.observe(&document, UndoManagerDidCloseUndoGroupNotification, undo.get(),
                                [edits = edits_](Notification& notice) {
                                    const auto& steps = static_cast<const UndoManager&>(*notice.sender);
                                    if (steps.groupingLevel() > 0 || !edits->hasBegun.exchange(false)) return;
                                    if (steps.undoActionName() != nameOfSwitching()) edits->areThere = true;
                                });
    }
    bool covers(HYDocument& document) const {
        document.commands()->finalizeUserInput(); // what is being typed counts, too
        if (const auto undo = document.undoManager()) undo->endTurn();
        const auto isKnown = [this](const QString& output) { return outputs_.contains(output); };
        return !edits_->areThere && !edits_->hasBegun && (isShowOnAir_ || !isOnAir(document)) &&
               std::ranges::all_of(outputsOnAir(document), isKnown);
    }

private:
    // Steps of undo, which have their name only at their end.
    struct Edits {
        std::atomic<bool> hasBegun = false, areThere = false;
    };
    static QString nameOfSwitching() {
        return Bundle::main().localizedString("UndoActionVideoLayerToggleActiveState", {}, "Layers");
    }
    static bool isOnAir(const HYDocument& document) { return document.showController->showState() != HYLiveState::Off; }
    static QStringList outputsOnAir(const HYDocument& document) {
        QStringList found;
        for (const auto& output : document.outputDestinationManager->toArray())
            if (output->isActive()) found.append(output->uuid());
        return found;
    }

    const bool isShowOnAir_;
    const QStringList outputs_;
    const std::shared_ptr<Edits> edits_ = std::make_shared<Edits>();
    Token begun_, ended_;
};

void reportOpened(const HYDocument& document, int documentCount) {
    const QSize size = document.videoSize();
    HYDiagnostics::shared().reportEventWithName(
        "DocumentOpened",
        {{"DocumentSize", QStringLiteral("%1 x %2").arg(size.width()).arg(size.height())},
         {"Framerate", HYMovieUtilities::sharedUtilities().displayValueForFrameRate(document.frameRate())},
         {"DocumentCount", QString::number(documentCount)}});
}

} // namespace

struct HYDocumentController::Load {
    const QString title, text;
    const Completion completion;
    TakeFormat goOn; // when its disk answers
    WorkElsewhere work;
};

HYDocumentController& HYDocumentController::sharedDocumentController() {
    static auto& controller = *new Ref<HYDocumentController>(make<HYDocumentController>());
    return *controller;
}

void HYDocumentController::presentFailure(const Ref<HYDocument>& document, bool, const Error& error) {
    if (error)
        logMessage(QStringLiteral("Error opening document: %1 %2")
                       .arg(error.localizedDescription(), error.localizedRecoverySuggestion()));
    if (document || !hasDisplay()) return;
    const auto goOn = [](int, bool) {
        // Without any window the application would end now, though nobody has asked for that.
        const auto& shows = sharedDocumentController();
        if (shows.loads_.empty() && shows.documents().isEmpty()) Actions::send("newDocument:");
    };
    if (error)
        Alert::forError(error).beginSheet(windowOfOpener(), goOn);
    else
        goOn({}, {}); // the user has cancelled it
}

// ---- The list

Ref<HYDocument> HYDocumentController::currentDocument() const {
    if (auto* inFront = dynamic_cast<HYDocument*>(Actions::target("saveDocument:"))) return refOf(inFront);
    return documents().value(documents.size() - 1);
}

Ref<HYDocument> HYDocumentController::documentForURL(const QUrl& url) const {
    for (const auto& document : documents())
        if (!document->fileURL().isEmpty() && isSameItem(document->fileURL().toLocalFile(), url.toLocalFile()))
            return document;
    return nullptr;
}

bool HYDocumentController::isOffAir() const {
    return loads_.empty() && std::ranges::none_of(documents(), [](const Ref<HYDocument>& document) {
               return std::ranges::any_of(document->outputDestinationManager->toArray(),
                                          [](const auto& output) { return output->isActive(); });
           });
}

bool HYDocumentController::isOnAir() const {
    return std::ranges::any_of(documents(), [](const auto& document) { return !document->documentCanClose(); });
}

void HYDocumentController::addDocument(const Ref<HYDocument>& document) {
    requireMainThread();
    if (!documents.contains(document)) documents_.append(document);
}

void HYDocumentController::removeDocument(const Ref<HYDocument>& document) {
    requireMainThread();
    documents_.removeOne(document);
}

// ---- Opening

int HYDocumentController::beginLoad(const QString& title, const QString& text, Completion completion) {
    requireMainThread();
    auto& progress = NMProgressController::sharedController();
    if (loads_.empty() && progressWindow && progressWindow->isVisible())
        progress.beginProgressSheet(title, text, 0, progressWindow);
    else
        progress.beginProgress(title, text, 0);
    progress.letCancel([this] { cancelLoading(); });
    loads_[++lastLoad_] = std::make_shared<Load>(title, text, std::move(completion));
    return lastLoad_;
}

std::shared_ptr<HYDocumentController::Load> HYDocumentController::endLoad(int number) {
    const auto load = loads_.extract(number);
    if (!load) return nullptr;
    auto& progress = NMProgressController::sharedController();
    progress.incrementProgressWithText("");
    if (loads_.empty())
        progress.endProgress();
    else // one may go on waiting for its disk
        progress.beginProgress(loads_.rbegin()->second->title, loads_.rbegin()->second->text, 0);
    return load.mapped();
}

void HYDocumentController::load(const QString& title, Read read, std::function<void(const Ref<HYDocument>&)> adopt,
                                Completion completion, const QString& text) {
    const int number = beginLoad(title, text, std::move(completion));
    ++readers_;
    const auto finish = [this, adopt, number](const Result<Ref<HYDocument>>& result) {
        --readers_;
        if (!loads_.contains(number)) { // cancelled
            if (result) (*result)->cleanup();
            return;
        }
        if (result) {
            const QuietOpening leavesKeyboard(loads_[number]->work.hasBegun());
            runGuarded([&] { adopt(*result); }, "Showing a document");
        }
        if (const auto load = endLoad(number)) load->completion(result.valueOr(nullptr), false, result.error());
    };
    Queue::global(Queue::Quality::UserInitiated).async([this, number, read, finish] {
        const MainThreadStandIn reader; // nobody else knows the show yet
        Result<Ref<HYDocument>> result =
            Error::describing(HYErrorDomain, 3, "The document could not be opened.", "The log tells more.");
        runGuarded([&] { result = read(); }, "Reading a document");
        Queue::main().async([this, number, finish, result = std::move(result)] {
            if (result && loads_.contains(number))
                runGuarded([&] { prepareWindows(**result); }, "Making the windows of a document");
            Queue::main().async([finish, result] { finish(result); });
        });
    });
}

// What is being read may hang with its disk, and goes when it comes.
void HYDocumentController::cancelLoading() {
    const auto loads = std::exchange(loads_, {});
    NMProgressController::sharedController().endProgress();
    for (const auto& [number, load] : loads) load->completion(nullptr, false, {});
}

void HYDocumentController::run(const Ref<HYDocument>& document, bool display) {
    requireMainThread();
    reportOpened(*document, documents.size());
    // A copy that was made in the file manager has the number of its original, by which remote control finds that one.
    const auto hasItsNumber = [number = document->uniqueIdentifier()](const Ref<HYDocument>& other) {
        return other->uniqueIdentifier() == number;
    };
    if (std::ranges::any_of(documents(), hasItsNumber)) document->uniqueIdentifier = Show::newUniqueIdentifier();
    addDocument(document);
    document->activate();
    if (display) document->showWindows();
}

void HYDocumentController::newBlankDocument(Completion completion) {
    const QUrl url = QUrl::fromLocalFile(Bundle::main().resourcePath() + "/Templates/Blank." + ShowPackage::Extension);
    // The blank show names no format, so it has the default one of the user's country.
    load(
        "Opening new document", [url] { return HYDocument::withContentsOfTemplateURL(url); },
        [this](const Ref<HYDocument>& document) { run(document, true); }, std::move(completion));
    HYDiagnostics::shared().reportEventWithName("DocumentCreated", {{"Template", "Blank"}});
}

void HYDocumentController::newDocumentWithTemplateURL(const QUrl& url, std::function<void(HYDocument&)> prepare,
                                                      Completion completion) {
    const auto read = [url, prepare] {
        const auto document = HYDocument::withContentsOfTemplateURL(url);
        if (!document || !prepare) return document;
        const UndoDisabled noUndo((*document)->undo);
        prepare(**document);
        return document;
    };
    load(
        "Creating document…", read, [this](const Ref<HYDocument>& document) { run(document, true); },
        std::move(completion), "Creating new document from template " + ShowPackage(url.toLocalFile()).name());
}

void HYDocumentController::openDocumentWithContentsOfURL(const QUrl& url, bool display, Completion done) {
    const Completion completion = [done = std::move(done), held = opening](const auto& document, bool wasOpen,
                                                                           const Error& error) {
        done(document, wasOpen, error);
    };
    const auto openIt = [=, this](const Result<QVariantMap>& format, bool leavesKeyboard) {
        if (documentForURL(url)) return open({url}, display, completion, leavesKeyboard);
        validateFormat(url.toLocalFile(), format, [=, this](const Result<OpenableDocument>& checked) {
            if (!checked || checked->url.isEmpty()) return completion(nullptr, false, checked.error());
            open(*checked, display, completion, leavesKeyboard);
        });
    };
    dispatch_async_to_main_if_needed([=, this] { readFormat(url, completion, openIt); });
}

// A disk may have to wake up, and a share may never answer: neither holds up the windows.
void HYDocumentController::readFormat(const QUrl& url, const Completion& completion, const TakeFormat& then) {
    const auto number = std::make_shared<int>();
    // A disk that never answers keeps these blocks for good, so they hold nothing else.
    const auto look = [path = url.toLocalFile()] { return formatOfPackage(path); };
    const auto format = lookAtFile(url.toLocalFile(), briefPatience, look, [this, number](const auto& late) {
        if (const auto wait = endLoad(*number)) wait->goOn(late, wait->work.hasBegun());
    });
    if (format) return then(*format, false);
    *number = beginLoad(openingTitle(url), "Waiting for its disk…", completion);
    loads_[*number]->goOn = then;
    Queue::main().after(LongestWaking, [this, number, url] {
        const auto wait = endLoad(*number);
        if (!wait) return;
        const QString name = ShowPackage(url.toLocalFile()).name();
        wait->completion(nullptr, false,
                         Error::describing(HYErrorDomain, 3,
                                           QStringLiteral("The document \"%1\" could not be opened.").arg(name),
                                           "Its disk doesn't answer."));
    });
}

void HYDocumentController::open(const OpenableDocument& checked, bool display, Completion completion,
                                bool leavesKeyboard) {
    const QUrl url = checked.url;
    if (const auto document = documentForURL(url)) {
        if (display) document->showWindows();
        return completion(document, true, {});
    }
    loadOnce(
        url,
        [checked]() -> Result<Ref<HYDocument>> {
            TRY(checked.prepare());
            return HYDocument::withContentsOfURL(checked.url);
        },
        [=, this](const Ref<HYDocument>& document) {
            noteNewRecentDocumentURL(document->fileURL());
            const QuietOpening quiet(leavesKeyboard);
            run(document, display);
        },
        std::move(completion));
}

void HYDocumentController::loadOnce(const QUrl& url, Read read, std::function<void(const Ref<HYDocument>&)> adopt,
                                    Completion completion) {
    const QString given = QDir::cleanPath(url.toLocalFile());
    const auto real = lookAtFile(given, briefPatience, [given] { return pathWithoutLinks(given); });
    const QString path =
        real && !real->isEmpty() ? *real : given; // a kept copy is read also when its show is not there
    if (alsoWaiting_.contains(path)) return alsoWaiting_[path].append(std::move(completion));
    alsoWaiting_.insert(path, {});
    load(openingTitle(url), std::move(read), std::move(adopt),
         [this, path, completion](const Ref<HYDocument>& document, bool, const Error& error) {
             const auto others = alsoWaiting_.take(path);
             completion(document, false, error);
             for (const Completion& other : others) other(document, document != nullptr, error);
         });
}

static Alert questionAbout(const RecoveryCopy& copy) {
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
    return alert;
}

void HYDocumentController::offerRecoveryCopies() {
    offer(RecoveryCopy::left());
}

void HYDocumentController::offer(QList<RecoveryCopy> copies, QList<RecoveryCopy> wanted) {
    // Opened when all is answered: the first show's window would take the keyboard from the next question.
    if (copies.isEmpty()) {
        for (const RecoveryCopy& copy : wanted) openRecoveryCopy(copy);
        return;
    }
    // The windows of shows that are being opened would hide the question.
    if (!loads_.empty() || opening.use_count() > 1)
        return Queue::main().after(BetweenLooks, [=, this] { offer(copies, wanted); });
    const RecoveryCopy copy = copies.takeFirst();
    Alert alert = questionAbout(copy);
    logMessage(alert.messageText + ' ' + alert.informativeText);
    if (!hasDisplay()) return offer(copies, wanted);
    alert.beginSheet(windowOfOpener(), [=, this, buttons = alert.buttons](int answer, bool) {
        const QString chosen = buttons.value(answer - Alert::FirstButton);
        if (chosen == "Discard") copy.remove();
        offer(copies, chosen == "Open" ? wanted + QList{copy} : wanted);
    });
}

static Alert questionAboutOlderState(const RecoveryCopy& copy) {
    Alert alert(
        QStringLiteral("\"%1\" was saved after these changes were kept.").arg(copy.name()),
        QStringLiteral("They are of %1. If you open them, that older state takes the place of the open document, "
                       "with the layers that are live. What was saved stays until you save again.")
            .arg(QLocale().toString(copy.changed, QLocale::ShortFormat)),
        {"Cancel", "Open Older State"});
    alert.style = Alert::Critical;
    return alert;
}

void HYDocumentController::openRecoveryCopy(const RecoveryCopy& copy) {
    const auto read = [copy] { return HYDocument::withRecoveryCopy(copy); };
    const auto adopt = [this](const Ref<HYDocument>& document) { run(document, true); };
    if (copy.document.isEmpty())
        load(openingTitle(QUrl::fromLocalFile(copy.name())), read, adopt, presentFailure);
    else if (const auto stored = documentForURL(copy.document); !stored)
        loadOnce(copy.document, read, adopt, presentFailure);
    else {
        const Ask ask = [](HYDocument& show, HYDocument::Answer then) { show.canCloseDocument(std::move(then)); };
        const auto takePlace = [=, this] {
            ask(*stored, [=, this](bool mayClose) {
                if (mayClose && !stored->isClosed()) replace(stored, ask, read, presentFailure);
            });
        };
        if (stored->saver().fingerprint() == copy.fingerprint) return takePlace();
        stored->questions().ask(questionAboutOlderState(copy), [takePlace](int answer) {
            if (answer == Alert::SecondButton) takePlace();
        });
    }
}

void HYDocumentController::revertDocument(const Ref<HYDocument>& document, Completion completion) {
    replace(
        document, [](HYDocument& show, HYDocument::Answer then) { show.askWhetherToRevert(std::move(then)); },
        [url = document->fileURL()] { return HYDocument::withContentsOfURL(url); }, std::move(completion));
}

void HYDocumentController::replace(const Ref<HYDocument>& document, Ask ask, Read read, Completion completion) {
    const Weak<HYDocument> old(document);
    const auto agreement = std::make_shared<Agreement>(*document);
    const auto adopt = [=, this](const Ref<HYDocument>& fresh) {
        const auto there = old.lock();
        if (there && !there->isClosed() && !agreement->covers(*there)) return fresh->cleanup();
        if (there) there->close();
        run(fresh, true);
    };
    load(openingTitle(document->fileURL()), read, adopt,
         [=, this](const Ref<HYDocument>& fresh, bool wasOpen, const Error& error) {
             const auto there = old.lock();
             if (!there || !fresh || !fresh->isClosed()) return completion(fresh, wasOpen, error);
             ask(*there, [=, this](bool mayClose) { // it was dropped, and may be old when the answer comes
                 if (!mayClose || there->isClosed()) return completion(nullptr, false, {});
                 replace(there, ask, read, completion);
             });
         });
}

// ---- Closing

void HYDocumentController::reviewUnsavedDocuments(HYDocument::Answer then) {
    requireMainThread();
    review({}, then);
}

void HYDocumentController::review(const QList<Ref<HYDocument>>& settled, const HYDocument::Answer& then) {
    for (const auto& document : documents()) {
        document->commands()->finalizeUserInput();
        if (settled.contains(document) || !document->hasToAskBeforeClosing()) continue;
        document->showWindows(); // with the question
        return document->canCloseDocument(
            [=, this](bool mayClose) {
                // The user works on meanwhile: one that was saved may have changed again when the last one is answered.
                const bool isSettled = document->hasToAskBeforeClosing();
                mayClose ? review(isSettled ? settled + QList{document} : settled, then) : then(false);
            },
            true);
    }
    then(true);
}

void HYDocumentController::keepChanges() {
    for (const auto& document : documents())
        if (!document->ignoresChanges()) document->recovery().keep();
}

void HYDocumentController::stopAllOutputs() {
    requireMainThread();
    for (const auto& document : documents()) {
        document->recovery().keepLast();
        document->outputDestinationManager->stopForGood();
    }
    if (!HYOutputDispatcher::waitUntilAllWritersAreClosed(LongestClosing))
        logMessage(QStringLiteral("Quitting although an output has not finished writing"));
    QCoreApplication::sendPostedEvents(); // the outputs hear of it
}

void HYDocumentController::closeAllDocuments() {
    requireMainThread();
    const auto longest = loads_.empty() ? LongestCancelling : LongestOpening;
    const QDeadlineTimer end(longest);
    if (readers_ > 0) Queue::main().after(longest, [] {}); // wakes the loop
    while (readers_ > 0 && !end.hasExpired())
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
    for (const auto& document : documents()) document->close();
}

// ---- Recent documents

QList<QUrl> HYDocumentController::recentDocumentURLs() const {
    QList<QUrl> urls;
    for (const QString& path : UserDefaults::standard().value(RecentDocumentsKey).toStringList())
        urls.append(QUrl::fromLocalFile(path));
    return urls;
}

// The list of recent shows tells when each was open last. A volume notes by itself only some of the readings.
void HYDocumentController::noteNewRecentDocumentURL(const QUrl& url) {
    const ShowPackage package(url.toLocalFile());
    Queue::global(Queue::Quality::Utility).async([path = package.documentPath()] { // its disk may be busy
        if (QFile file(path); file.open(QIODevice::ReadOnly))
            file.setFileTime(QDateTime::currentDateTime(), QFileDevice::FileAccessTime);
    });
    QStringList paths = UserDefaults::standard().value(RecentDocumentsKey).toStringList();
    paths.prepend(package.path());
    paths.removeDuplicates();
    setRecentDocuments(paths.mid(0, MostRecentDocuments));
}

void HYDocumentController::clearRecentDocuments() {
    setRecentDocuments({});
}

void HYDocumentController::setRecentDocuments(const QStringList& paths) {
    UserDefaults::standard().setValue(RecentDocumentsKey, toVariant(paths));
    NotificationCenter::shared().post(HYDocumentControllerRecentDocumentsDidChangeNotification, this);
}

} // namespace vela
