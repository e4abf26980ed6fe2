#include "app/core/document/HYDocumentController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/shell/errors/HYError.h"
#include "app/base/shell/windows/NMProgressController.h"
#include "app/core/document/Agreement.h"
#include "app/core/document/FormatCheck.h"
#include "app/core/document/RecentShows.h"
#include "app/core/document/ShowPackage.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/ShowNumbers.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/data/Bundle.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/frames/MediaTime.h"
#include "platform/object/Try.h"
#include "platform/threads/Guard.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/Alert.h"
#include "platform/ui/windows/Stacking.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QDir>

namespace vela {

namespace {

constexpr Seconds LongestWaking(60);               // of the disk that a show lies on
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

// Each kind of what is kept for a show finds its own.
void takeOver(const HYDocument& fresh, const HYDocument& before) {
    for (const auto& own : fresh.attachments())
        for (const auto& former : before.attachments())
            if (typeid(*own) == typeid(*former)) own->takeOver(*former);
}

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

QWidget* HYDocumentController::presentFailure(const Ref<HYDocument>& document, bool, const Error& error) {
    if (error)
        logMessage(QStringLiteral("Error opening document: %1 %2")
                       .arg(error.localizedDescription(), error.localizedRecoverySuggestion()));
    if (document || !hasDisplay()) return nullptr;
    const auto goOn = [](int, bool) {
        // Without any window the application would end now, though nobody has asked for that.
        const auto& shows = sharedDocumentController();
        if (shows.loads_.empty() && shows.documents().isEmpty()) Actions::send("newDocument:");
    };
    if (error) return Alert::forError(error).beginSheet(windowOfOpener(), goOn);
    goOn({}, {}); // the user has cancelled it
    return nullptr;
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

QString HYDocumentController::titleOf(const Show& show) const {
    if (show.fileURL().isEmpty()) return show.displayName();
    QStringList names;
    for (const auto& document : documents()) names.append(document->displayName());
    return ShowPackage(show.fileURL().toLocalFile()).nameAmong(names);
}

bool HYDocumentController::isOpening() const {
    return !loads_.empty() || opening.use_count() > 1;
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
    if (documents.contains(document)) return;
    document->attachment<ShowNumbers>()->begin();
    documents_.append(document);
}

void HYDocumentController::removeDocument(const Ref<HYDocument>& document) {
    requireMainThread();
    documents_.removeOne(document);
}

// ---- Opening

int HYDocumentController::beginLoad(const QString& title, const QString& text, Completion completion) {
    requireMainThread();
    const bool isFirst = loads_.empty();
    loads_[++lastLoad_] = std::make_shared<Load>(title, text, std::move(completion));
    showProgress(isFirst ? progressWindow : nullptr);
    return lastLoad_;
}

std::shared_ptr<HYDocumentController::Load> HYDocumentController::endLoad(int number) {
    const auto load = loads_.extract(number);
    if (!load) return nullptr;
    NMProgressController::sharedController().incrementProgressWithText("");
    showProgress(nullptr); // one may go on waiting for its disk
    return load.mapped();
}

void HYDocumentController::showProgress(QWidget* window) {
    auto& progress = NMProgressController::sharedController();
    if (loads_.empty()) return progress.endProgress();
    const auto& [number, latest] = *loads_.rbegin();
    if (window && window->isVisible())
        progress.beginProgressSheet(latest->title, latest->text, 0, window);
    else
        progress.beginProgress(latest->title, latest->text, 0);
    progress.letCancel([this, number = number] { cancelLoad(number); });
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
void HYDocumentController::cancelLoad(int number) {
    if (const auto load = endLoad(number)) load->completion(nullptr, false, {});
}

void HYDocumentController::run(const Ref<HYDocument>& document, bool display) {
    requireMainThread();
    reportOpened(*document, documents.size());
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
            RecentShows::note(document->fileURL());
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

void HYDocumentController::openDocument(const QUrl& url, Read read, Completion completion) {
    const auto adopt = [this](const Ref<HYDocument>& document) { run(document, true); };
    if (url.isEmpty())
        load(openingTitle(QUrl::fromLocalFile("Untitled")), std::move(read), adopt, std::move(completion));
    else
        loadOnce(url, std::move(read), adopt, std::move(completion));
}

void HYDocumentController::revertDocument(const Ref<HYDocument>& document, Completion completion) {
    replaceDocument(
        document, [](HYDocument& show, HYDocument::Answer then) { show.askWhetherToRevert(std::move(then)); },
        [url = document->fileURL()] { return HYDocument::withContentsOfURL(url); }, std::move(completion));
}

void HYDocumentController::replaceDocument(const Ref<HYDocument>& document, Ask ask, Read read, Completion completion) {
    const Weak<HYDocument> old(document);
    const auto agreement = std::make_shared<Agreement>(*document);
    const auto adopt = [=, this](const Ref<HYDocument>& fresh) {
        const auto there = old.lock();
        if (!there || there->isClosed() || !agreement->covers(*there)) return fresh->cleanup();
        takeOver(*fresh, *there);
        there->close();
        run(fresh, true);
    };
    load(openingTitle(document->fileURL()), read, adopt,
         [=, this](const Ref<HYDocument>& fresh, bool wasOpen, const Error& error) {
             if (!fresh || !fresh->isClosed()) return completion(fresh, wasOpen, error);
             const auto there = old.lock();
             if (!there || there->isClosed()) return completion(nullptr, false, {}); // by the user, who waits no more
             ask(*there, [=, this](bool mayClose) { // it was dropped, and may be old when the answer comes
                 if (!mayClose || there->isClosed()) return completion(nullptr, false, {});
                 replaceDocument(there, ask, read, completion);
             });
         });
}

void HYDocumentController::finishOpening() {
    requireMainThread();
    const auto longest = loads_.empty() ? LongestCancelling : LongestOpening;
    const QDeadlineTimer end(longest);
    if (readers_ > 0) Queue::main().after(longest, [] {}); // wakes the loop
    while (readers_ > 0 && !end.hasExpired())
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
}

} // namespace vela
