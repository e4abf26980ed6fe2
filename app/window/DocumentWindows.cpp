#include "app/window/DocumentWindows.h"

#include "app/base/shell/windows/SharedWindows.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/show/ShowWindow.h"
#include "app/window/DocumentMenus.h"
#include "app/window/HYDocumentWindowController.h"
#include "app/window/monitors/HYRenderPerformanceMonitorWindowController.h"
#include "app/window/monitors/HYSourcesPerformanceMonitorWindowController.h"
#include "app/window/multiview/HYMultiviewPanelController.h"
#include "app/window/previews/HYLayerPreviewPanelController.h"
#include "app/window/previews/HYProgramPreviewPanelController.h"
#include "app/window/previews/StoredFrames.h"
#include "app/window/toolbar/DocumentToolbar.h"
#include "libs/networking/NMWebsnippetFeed.h"
#include "libs/networking/WebAddresses.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Button.h"

#include <QGuiApplication>
#include <QScreen>

namespace vela {

namespace {

const QString VolatileStateKey = QStringLiteral("volatileState"), FramesKey = QStringLiteral("windowFrames"),
              MainFrameKey = QStringLiteral("Main"), ScreenKey = QStringLiteral("MainScreen"),
              WindowStateKey = QStringLiteral("windowControllerVolatileState");

const struct {
    QString frameKey, shownKey;
} monitorKeys[] = {{"RenderPerformanceMonitor", "renderPerformanceMonitorShown"},
                   {"SourcePerformanceMonitor", "sourcePerformanceMonitorShown"}};

// Only where it still fits a screen.
void restoreFrameOfWindow(QWidget* window, const QVariant& stored) {
    constexpr int tolerance = 10;
    const auto frame = frameFromStoredString(stored.toString());
    if (!frame || frame->isEmpty()) return;
    for (const QScreen* screen : QGuiApplication::screens()) {
        const QRectF room = screen->availableGeometry();
        if (room.adjusted(-tolerance, -tolerance, tolerance, tolerance).contains(*frame))
            return window->setGeometry(frameWithin(frame->toRect(), room.toRect()));
    }
}

// The window of a show that was saved on another screen lies as far from the top as there, and fills this one if it
// filled that one.
void restoreMainFrame(QWidget* window, const QVariantMap& frames) {
    restoreFrameOfWindow(window, frames.value(MainFrameKey));
    const auto before = rectFromString(frames.value(ScreenKey).toString());
    const QScreen* screen = QGuiApplication::primaryScreen();
    const auto stored = frameFromStoredString(frames.value(MainFrameKey).toString());
    if (!before || !stored || !screen || before->size() == screen->geometry().size()) return;
    constexpr int desktopsOwn = 100; // its panels, and a title bar
    QRectF frame = stored->translated(0, before->height() - screen->geometry().height());
    const bool wasFilled =
        frame.width() > before->width() - desktopsOwn && frame.height() > before->height() - desktopsOwn;
    const QRect room = screen->availableGeometry();
    if (before->contains(frame.center())) window->setGeometry(frameWithin(wasFilled ? room : frame.toRect(), room));
}

// Older shows have its entries among the others.
QVariantMap windowStateOf(const QVariantMap& volatileState) {
    if (const auto state = mapValue(volatileState.value(WindowStateKey))) return *state;
    QVariantMap state;
    if (volatileState.contains("expandedLayers"))
        state.insert("layerStack", QVariantMap{{"expandedLayers", volatileState.value("expandedLayers")}});
    for (const char* key : {"sourceRepositoryVisible", "sourceRepository"})
        if (volatileState.contains(key)) state.insert(key, volatileState.value(key));
    return state;
}

const bool added = addShowAttachment<DocumentWindows>();

} // namespace

DocumentWindows::DocumentWindows(const Ref<Show>& show) : ShowAttachment(show) {}

DocumentWindows::~DocumentWindows() = default;

Responder* DocumentWindows::nextResponder() const {
    return windowController ? windowController.get() : dynamic_cast<Responder*>(show().get());
}

void DocumentWindows::read(const QVariantMap& document) {
    volatileStateFromRead_ = mapValue(document.value(VolatileStateKey)).value_or(QVariantMap());
}

void DocumentWindows::write(QVariantMap& document, bool isTemplate) const {
    if (!windowController || !wereShown_) return;
    QVariantMap state = document.value(VolatileStateKey).toMap(), frames = state.value(FramesKey).toMap();
    if (isTemplate) { // which has the multiview's arrangement alone
        const QString key = QStringLiteral("multiView");
        QVariantMap window = windowStateOf(state);
        window.insert(key, windowController->volatileStateDictionaryRepresentation().value(key));
        state.insert(WindowStateKey, window);
        return void(document.insert(VolatileStateKey, state));
    }
    frames.insert(MainFrameKey, storedStringFromFrameOf(windowController->window()));
    if (const QScreen* screen = QGuiApplication::primaryScreen())
        frames.insert(ScreenKey, stringFromRect(screen->geometry()));
    for (int i = 0; i < MonitorCount; ++i) {
        if (monitors[i]) frames.insert(monitorKeys[i].frameKey, storedStringFromFrameOf(monitors[i]->window()));
        state.insert(monitorKeys[i].shownKey, monitors[i] && monitors[i]->isVisible());
    }
    state.insert(FramesKey, frames);
    state.insert(layerPreviewPanelController->dictionaryRepresentationOfVolatileState());
    state.insert(programPanelController->dictionaryRepresentationOfVolatileState());
    state.insert(multiviewPanelController->dictionaryRepresentationOfVolatileState());
    state.insert(WindowStateKey, windowController->volatileStateDictionaryRepresentation());
    document.insert(VolatileStateKey, state);
}

void DocumentWindows::showWindows() {
    if (std::exchange(wereShown_, true)) return windowController->showWindow();
    prepareWindows();
    restoreVolatileState();
    updateVelaCastNewsBadge();
    if (UserDefaults::standard().boolValue("HYUserDefaultsEnableKioskMode") &&
        show()->showController->showSettings->openDocumentInKioskMode())
        programPanelController->switchPreviewPanelToFullscreen();
}

void DocumentWindows::prepareWindows() {
    if (windowController) return;
    windowController = make<HYDocumentWindowController>(show());
    programPanelController = make<HYProgramPreviewPanelController>(show());
    layerPreviewPanelController = make<HYLayerPreviewPanelController>(show());
    multiviewPanelController = make<HYMultiviewPanelController>(show());
    for (const auto& panel : {programPanelController, layerPreviewPanelController, multiviewPanelController})
        panel->owner = windowController->window();
    multiviewPanelObservation_ = multiviewPanelController->previewPanelOpen.observe(
        this, [this](bool isOpen) { windowController->toolbar->button("toggleMultiViewWindow:")->setState(isOpen); });
    menus_ = std::make_unique<DocumentMenus>(*this);
    windowController->setNextResponder(menus_.get());
}

// The window appears as it was, and its panels in front of it.
void DocumentWindows::restoreVolatileState() {
    restoreMainFrame(windowController->window(), volatileStateFromRead_.value(FramesKey).toMap());
    windowController->restoreVolatileStateFromDictionaryRepresentation(windowStateOf(volatileStateFromRead_));
    windowController->showWindow();
    programPanelController->adjustUIToVolatileState(volatileStateFromRead_);
    layerPreviewPanelController->adjustUIToVolatileState(volatileStateFromRead_);
    multiviewPanelController->adjustUIToVolatileState(volatileStateFromRead_);
    for (const Monitor monitor : {RenderMonitor, SourcesMonitor})
        if (boolValue(volatileStateFromRead_.value(monitorKeys[monitor].shownKey)) == true) toggleMonitor(monitor);
}

void DocumentWindows::toggleMonitor(Monitor monitor) {
    Ref<WindowController>& controller = monitors[monitor];
    if (!controller) {
        if (monitor == RenderMonitor)
            controller = make<HYRenderPerformanceMonitorWindowController>(show());
        else
            controller = make<HYSourcesPerformanceMonitorWindowController>(show());
        giveWindow(show(), controller->window());
        restoreFrameOfWindow(controller->window(),
                             volatileStateFromRead_.value(FramesKey).toMap().value(monitorKeys[monitor].frameKey));
    }
    toggleWindowOf(*controller);
}

void DocumentWindows::updateVelaCastNewsBadge() {
    if (!hasMakersServers() || !UserDefaults::standard().boolValue("HYUserDefaultsDisplayVelacastNewsBadge")) return;
    auto& feed = NMWebsnippetFeed_legacy::velaCastFeed();
    newsObservation_ = NotificationCenter::shared().observe(
        this, NMWebsnippetFeedDidChangeNotification, &feed, [this, &feed](Notification&) {
            if (windowController) windowController->toolbar->showNewsButton(unsigned(feed.unreadItems().size()));
        });
    feed.loadWithCompletionHandler([](const auto&, const Error&) {});
}

void DocumentWindows::cleanup() {
    if (!windowController) return;
    menus_.reset();
    multiviewPanelObservation_.reset();
    newsObservation_.reset();
    for (Ref<WindowController>& monitor : monitors) monitor.reset();
    std::exchange(multiviewPanelController, nullptr)->cleanup();
    std::exchange(programPanelController, nullptr)->cleanup();
    std::exchange(layerPreviewPanelController, nullptr)->cleanup();
    windowController->cleanup();
    Queue::main().async([leaving = std::exchange(windowController, nullptr)] {}); // one of its views may be calling
}

} // namespace vela
