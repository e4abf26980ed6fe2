#include "window/DocumentWindows.h"

#include "data/UserDefaults.h"
#include "data/Values.h"
#include "networking/NMWebsnippetFeed.h"
#include "show/HYShowController.h"
#include "show/HYShowSettings.h"
#include "show/Show.h"
#include "views/HYLayerPreviewPanelController.h"
#include "views/HYProgramPreviewPanelController.h"
#include "views/StoredFrames.h"
#include "window/DocumentMenus.h"
#include "window/HYDocumentWindowController.h"
#include "window/toolbar/DocumentToolbar.h"

#include <QGuiApplication>
#include <QScreen>

namespace vela {

namespace {

const QString VolatileStateKey = QStringLiteral("volatileState"), FramesKey = QStringLiteral("windowFrames"),
              MainFrameKey = QStringLiteral("Main"), WindowStateKey = QStringLiteral("windowControllerVolatileState");

// Only where it still fits a screen.
void restoreFrameOfWindow(QWidget* window, const QVariant& stored) {
    constexpr int tolerance = 10;
    const auto frame = frameFromStoredString(stored.toString());
    if (!frame || frame->isEmpty()) return;
    for (const QScreen* screen : QGuiApplication::screens()) {
        const QRectF room = screen->availableGeometry();
        if (room.adjusted(-tolerance, -tolerance, tolerance, tolerance).contains(*frame))
            return window->setGeometry(frame->intersected(room).toRect());
    }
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

void DocumentWindows::read(const QVariantMap& document) {
    volatileStateFromRead_ = mapValue(document.value(VolatileStateKey)).value_or(QVariantMap());
}

void DocumentWindows::write(QVariantMap& document, bool isTemplate) const {
    if (!windowController || isTemplate) return;
    QVariantMap state = document.value(VolatileStateKey).toMap(), frames = state.value(FramesKey).toMap();
    frames.insert(MainFrameKey, storedStringFromFrameOf(windowController->window()));
    state.insert(FramesKey, frames);
    state.insert(layerPreviewPanelController->dictionaryRepresentationOfVolatileState());
    state.insert(programPanelController->dictionaryRepresentationOfVolatileState());
    state.insert(WindowStateKey, windowController->volatileStateDictionaryRepresentation());
    document.insert(VolatileStateKey, state);
}

void DocumentWindows::showWindows() {
    if (windowController) return windowController->showWindow();
    makeWindowControllers();
    restoreVolatileState();
    updateVelaCastNewsBadge();
    if (UserDefaults::standard().boolValue("HYUserDefaultsEnableKioskMode") &&
        show()->showController->showSettings->openDocumentInKioskMode())
        programPanelController->switchPreviewPanelToFullscreen();
}

void DocumentWindows::makeWindowControllers() {
    windowController = make<HYDocumentWindowController>(show());
    programPanelController = make<HYProgramPreviewPanelController>(show());
    layerPreviewPanelController = make<HYLayerPreviewPanelController>(show());
    for (const auto& panel : {programPanelController, layerPreviewPanelController})
        panel->owner = windowController->window();
    menus_ = std::make_unique<DocumentMenus>(*this);
    windowController->setNextResponder(menus_.get());
}

// The window appears as it was, and its panels in front of it.
void DocumentWindows::restoreVolatileState() {
    restoreFrameOfWindow(windowController->window(),
                         volatileStateFromRead_.value(FramesKey).toMap().value(MainFrameKey));
    windowController->restoreVolatileStateFromDictionaryRepresentation(windowStateOf(volatileStateFromRead_));
    windowController->showWindow();
    programPanelController->adjustUIToVolatileState(volatileStateFromRead_);
    layerPreviewPanelController->adjustUIToVolatileState(volatileStateFromRead_);
}

void DocumentWindows::updateVelaCastNewsBadge() {
    if (!UserDefaults::standard().boolValue("HYUserDefaultsDisplayVelacastNewsBadge")) return;
    NMWebsnippetFeed_legacy::velaCastFeed().loadWithCompletionHandler(
        [weak = Weak<DocumentToolbar>(windowController->toolbar)](const auto& unread, const Error&) {
            if (const auto toolbar = weak.lock()) toolbar->showNewsButton(unsigned(unread.size()));
        });
}

void DocumentWindows::cleanup() {
    if (!windowController) return;
    menus_.reset();
    std::exchange(programPanelController, nullptr)->cleanup();
    std::exchange(layerPreviewPanelController, nullptr)->cleanup();
    windowController->cleanup();
    Queue::main().async([leaving = std::exchange(windowController, nullptr)] {}); // one of its views may be calling
}

} // namespace vela
