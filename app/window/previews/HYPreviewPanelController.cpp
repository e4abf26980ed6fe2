#include "app/window/previews/HYPreviewPanelController.h"

#include "app/core/show/Show.h"
#include "app/window/previews/HYPreviewPanel.h"
#include "app/window/previews/StoredFrames.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/WeakList.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/windows/Stacking.h"

#include <QGuiApplication>

namespace vela {

namespace {

const QString openKey = QStringLiteral("open"), frameKey = QStringLiteral("frame"),
              borderlessKey = QStringLiteral("borderless"), floatingKey = QStringLiteral("floating");

// Of all open shows, those whose panel was made.
WeakList<HYPreviewPanelController>& controllers() {
    static auto& all = *new WeakList<HYPreviewPanelController>;
    return all;
}

} // namespace

HYPreviewPanelController::HYPreviewPanelController(const QString& panelID, const Ref<Show>& document)
    : panelID_(panelID), hyDocument_(document) {}

void HYPreviewPanelController::cleanup() {
    closePreviewPanel();
    previewPanel_.reset();
}

void HYPreviewPanelController::makePanel() {
    previewPanel_ = make<HYPreviewPanel>(hyDocument(), createContentView());
    if (owner) {
        previewPanel_->window()->setParent(owner, Qt::Window);
        keepAboveParent(previewPanel_->window());
    }
    configurePanel(*previewPanel_);
    if (previewPanelHideTitleBar()) previewPanel_->hideTitleBar();
    if (previewPanelFloatOnTop()) previewPanel_->floatWindow();
    if (const QRect frame = storedFrame(); !frame.isEmpty()) previewPanel_->window()->setGeometry(frame);
    controllers().add(refOf(this));

    fileObservation_ = NotificationCenter::shared().observe(
        this, HYDocumentDidChangeFileURLNotification, hyDocument().get(),
        [this](Notification&) { updateWindowTitle(); }, dispatch_async_to_main_if_needed);
    const auto calling = [weak = weakOf(this)](auto member) {
        return [weak, member] {
            if (const auto self = weak.lock()) std::invoke(member, *self);
        };
    };
    previewPanel_->didResize = calling(&HYPreviewPanelController::updateWindowTitle);
    previewPanel_->didChangeState = calling(&HYPreviewPanelController::updateState);
    previewPanel_->willClose = calling([](HYPreviewPanelController& self) {
        self.previewPanelOpen = false;
        NotificationCenter::shared().post(HYPreviewPanelControllerWindowWillCloseNotification, &self);
    });
}

// Empty when it is none, or most of it would lie beside the screens that are there now.
QRect HYPreviewPanelController::storedFrame() const {
    constexpr double least = 100, most = 16384;
    const QRectF frame = frameFromStoredString(storedVolatileState_.value(frameKey).toString()).value_or(QRectF());
    const bool isUsable = std::min(frame.width(), frame.height()) > least &&
                          std::max(frame.width(), frame.height()) <= most &&
                          QGuiApplication::screenAt(frame.center().toPoint());
    return isUsable ? frame.toRect() : QRect();
}

bool HYPreviewPanelController::wouldCoverAnotherShow() const {
    return std::ranges::any_of(controllers().all(), [this, frame = storedFrame()](const auto& other) {
        return other->previewPanelOpen() && other->hyDocument() != hyDocument() &&
               other->previewPanel_->window()->geometry().intersects(frame);
    });
}

bool HYPreviewPanelController::isPanelInSight() const {
    return previewPanelOpen() && !previewPanel_->window()->isMinimized();
}

void HYPreviewPanelController::showPreviewPanel() {
    if (!hyDocument()) return;
    if (!previewPanel_) makePanel();
    previewPanelOpen = true;
    previewPanel_->showWindow();
    updateWindowTitle();
    NotificationCenter::shared().post(HYPreviewPanelControllerWindowDidShowNotification, this);
}

void HYPreviewPanelController::closePreviewPanel() {
    storedVolatileState_ = dictionaryRepresentationOfVolatileState().value(panelID_).toMap();
    previewPanelOpen = false;
    if (previewPanel_) previewPanel_->window()->hide();
}

void HYPreviewPanelController::togglePreviewPanelOpenState() {
    isPanelInSight() ? closePreviewPanel() : showPreviewPanel();
}

void HYPreviewPanelController::switchPreviewPanelToFullscreen() {
    if (!previewPanelOpen()) showPreviewPanel();
    if (previewPanel_) previewPanel_->toggleFullScreen();
}

void HYPreviewPanelController::floatPanel() {
    if (previewPanel_) return previewPanel_->floatWindow();
    previewPanelFloatOnTop = !previewPanelFloatOnTop();
}

void HYPreviewPanelController::hidePanelTitleBar() {
    if (previewPanel_) return previewPanel_->hideTitleBar();
    previewPanelHideTitleBar = !previewPanelHideTitleBar();
}

void HYPreviewPanelController::updateState() {
    if (!previewPanel_) return;
    previewPanelFloatOnTop = previewPanel_->isFloating();
    previewPanelHideTitleBar = previewPanel_->isBorderless();
}

void HYPreviewPanelController::updateWindowTitle() {
    if (previewPanel_ && hyDocument()) previewPanel_->window()->setWindowTitle(windowTitle());
}

void HYPreviewPanelController::adjustUIToVolatileState(const QVariantMap& volatileState) {
    if (volatileState.isEmpty()) return;
    storedVolatileState_ = mapValue(volatileState.value(panelID_)).value_or(QVariantMap());
    const auto stored = [this](const QString& key) { return boolValue(storedVolatileState_.value(key)) == true; };
    if (stored(floatingKey) != previewPanelFloatOnTop()) floatPanel();
    if (stored(borderlessKey) != previewPanelHideTitleBar()) hidePanelTitleBar();
    // Shows that were made from each other have their panels at the same place, where an audience may be looking.
    if (!stored(openKey))
        closePreviewPanel();
    else if (!wouldCoverAnotherShow())
        showPreviewPanel();
}

QVariantMap HYPreviewPanelController::dictionaryRepresentationOfVolatileState() const {
    QVariantMap state{{openKey, false}, {frameKey, stringFromRect({})}};
    state.insert(storedVolatileState_); // which counts until the panel is shown
    state.insert(borderlessKey, previewPanelHideTitleBar());
    state.insert(floatingKey, previewPanelFloatOnTop());
    if (previewPanel_) {
        state.insert(openKey, previewPanelOpen());
        state.insert(frameKey, storedStringFromFrameOf(previewPanel_->window()));
    }
    return {{panelID_, state}};
}

} // namespace vela
