#include "app/base/files/HYFileRepository.h"
#include "app/base/keys/HYTriggerEvent.h"
#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/Openers.h"
#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/core/document/Departure.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/document/RecentShows.h"
#include "app/core/document/RecoveryOffers.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/document/ShowPackage.h"
#include "app/core/outputs/HYOutputDestination.h"
#include "platform/data/FileLooks.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/Menu.h"
#include "platform/web/WebEngine.h"

#include <QPointer>
#include <malloc.h>

// How shows come into the application: its menus, its launch and what it is asked to open.

namespace vela {

namespace {

constexpr Seconds settling{10};    // after a show was opened or closed, or an output has ended
constexpr Seconds betweenLooks{5}; // at whether a show's disk is there

HYDocumentController& controller() {
    return HYDocumentController::sharedDocumentController();
}

void openPath(const QString& path) {
    controller().openDocumentWithContentsOfURL(QUrl::fromLocalFile(path));
}

void openOnceThere(const QString& path, const QPointer<QWidget>& complaint) {
    Queue::main().after(betweenLooks, [path, complaint] {
        if (!controller().documents().isEmpty()) return; // somebody works with another one
        Queue::global(Queue::Quality::Utility).async([path, complaint] {
            const bool isThere = presenceOfFile(path, playingPatience) == FilePresence::There;
            Queue::main().async([=] {
                if (!isThere) return openOnceThere(path, complaint);
                Alert::withdraw(complaint);
                openPath(path);
            });
        });
    });
}

// A computer may be switched on before the file server that has the show it is started with.
void openGivenPath(const QString& path) {
    const auto completion = [path](const Ref<HYDocument>& document, bool wasOpen, const Error& error) {
        const auto leaveLateAnswer = [](FilePresence) {};
        const bool isMissing = error && presenceOfFile(path, briefPatience, leaveLateAnswer) != FilePresence::There;
        const QPointer complaint = HYDocumentController::presentFailure(document, wasOpen, error);
        if (isMissing) openOnceThere(path, complaint);
    };
    controller().openDocumentWithContentsOfURL(QUrl::fromLocalFile(path), true, completion);
}

void openDocument(const ActionSender&) {
    OpenPanel panel;
    panel.title = "Open";
    panel.allowedTypes = {ShowPackage::Type};
    panel.begin(nullptr, [](const QStringList& paths) { std::ranges::for_each(paths, openPath); });
}

// Puts the recent documents above the item that clears them, and tells whether there are any.
bool listRecentDocuments(MenuItem& clearItem) {
    const QList<QUrl> urls = RecentShows::urls();
    auto* menu = dynamic_cast<Menu*>(clearItem.parent());
    if (!menu || clearItem.representedObject == toVariant(urls)) return !urls.isEmpty();
    clearItem.representedObject = toVariant(urls); // what is listed
    for (QAction* action : menu->actions()) {
        if (action == &clearItem) continue;
        menu->removeAction(action);
        action->deleteLater();
    }
    menu->insertSeparator(&clearItem);
    QStringList names;
    for (const QUrl& url : urls) names.append(ShowPackage(url.toLocalFile()).name());
    for (int index = 0; const QUrl& url : urls) {
        auto* item = new MenuItem(ShowPackage(url.toLocalFile()).nameAmong(names), "hyOpenRecentDocument:");
        item->representedObject = url;
        item->setIcon(iconForFile(url.toLocalFile()));
        menu->addItem(item, index++);
    }
    return !urls.isEmpty();
}

bool offerKeyToShows(const QKeyEvent& key, bool toAll) {
    const auto event = HYTriggerEvent::triggerEventWithEvent(key);
    const auto inFront = controller().currentDocument();
    bool isTaken = false;
    for (const auto& document : controller().documents())
        if (toAll || document == inFront) isTaken |= document->commands()->performTriggerEvent(event);
    return isTaken;
}

// Gives back what opening a show and ending an output needed for a moment, up to a hundred megabytes. A thread that
// wants memory waits meanwhile, so it has to be off air.
void returnSpareMemory() {
    if (controller().isOffAir()) Queue::global().async([] { malloc_trim(0); });
}

void returnSpareMemorySoon() {
    static Timer settled;
    settled = Timer::once(Queue::main(), settling, returnSpareMemory);
}

void followWhatNeedsMemory() {
    static const Token shows = controller().observe("documents", New, [](const Change&) { returnSpareMemorySoon(); });
    static const Token outputs = NotificationCenter::shared().observe(
        HYOutputDestinationDidStopNotification, [](Notification&) { returnSpareMemorySoon(); }, Queue::main());
}

const bool entries = [] {
    LaunchSteps::provide("DocumentController", [] { HYMenu::setTriggerHandler(offerKeyToShows); });
    LaunchSteps::provide("WebEngine", [] { WebEngine::openWhen([] { return controller().isOffAir(); }); });
    LaunchSteps::provide("SpareMemory", followWhatNeedsMemory);
    // In the next turn, when the launch has begun to open shows.
    LaunchSteps::provide("RecoveryCopies", [] { Queue::main().async(RecoveryOffers::begin); });
    LaunchSteps::provide("KeepChanges", Departure::keepChanges);
    LaunchSteps::provide("StopOutputs", Departure::stopAllOutputs);
    LaunchSteps::provide("CloseDocuments", [] {
        Departure::closeAll();
        HYFileRepository::finishRemoving();
        ShowPackage::waitForTemplates(); // their loaders can't go on while the process ends
    });
    addQuitReview(Departure::review);
    addFileOpener(ShowPackage::Extension, openGivenPath);

    addMenuEntry({"File", 1, "New Blank Show", "newBlankDocument:", "Ctrl+Shift+N"},
                 [](const ActionSender&) { controller().newBlankDocument(); });
    addMenuEntry({"File", 2, "Open…", "openDocument:", "Ctrl+O"}, openDocument);
    addMenuEntry(
        {"File/Open Recent", 3, "Clear Menu", "clearRecentDocuments:"},
        [](const ActionSender&) { RecentShows::clear(); }, listRecentDocuments);
    addApplicationAction("hyOpenRecentDocument:",
                         [](const ActionSender& sender) { openPath(sender.representedObject.toUrl().toLocalFile()); });

    // Answered by the document in whose window the user works.
    for (const MenuEntry& entry : std::initializer_list<MenuEntry>{
             {"File", 801, "Save", "saveDocument:", "Ctrl+S"},
             {"File", 802, "Save As…", "saveDocumentAs:", "Ctrl+Shift+S"},
             {"File", 803, "Save a Copy…", "saveDocumentTo:"},
             {"File", 805, "Revert to Saved", "revertDocumentToSaved:"},
             {"Show", 0, "Start Show", "startOrStopShow:"},
             {"Debug", 60, "Report Drift Measurement", "debugReportDriftMeasurement:"},
             {"Debug", 61, "Reset Drift Measurement", "debugResetDriftMeasurement:"},
             {"Debug", 62, "Start Drift Logging", "debugStartDriftLogging:"},
             {"Debug", 63, "Stop Drift Logging", "debugStopDriftLogging:"},
             {"Debug", 70, "Log Mixer Information", "debugLogMixerInformation:"},
             {"Debug", 71, "Show Hidden Sources", "debugShowHiddenSources:"},
             {"Debug", 72, "Disconnect Streams", "debugStreamingDisconnectRemotePeer:"},
         })
        addMenuEntry(entry);
    return true;
}();

} // namespace

} // namespace vela
