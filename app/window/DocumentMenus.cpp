#include "app/window/DocumentMenus.h"

#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/windows/SharedWindows.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/window/DocumentWindows.h"
#include "app/window/HYDocumentWindowController.h"
#include "app/window/columns/HYProgramSplitViewController.h"
#include "app/window/layerstack/HYLayerColumnSplitViewController.h"
#include "app/window/layerstack/stack/HYLayerStackViewController.h"
#include "app/window/outputlist/HYOutputDestinationStackTableViewController.h"
#include "app/window/previews/HYPreviewPanelController.h"
#include "app/window/sourcelist/HYSourceRepositoryViewController.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Menu.h"
#include "platform/ui/ToolTips.h"
#include "platform/ui/pictures/PictureWindow.h"
#include "platform/ui/windows/OperatorsWindow.h"

#include <QPointer>

namespace vela {

namespace {

// An answer to what the operator has just asked for. It goes by itself, and neither keys nor clicks wait for it.
void tellOverWindow(const QString& text) {
    const QPointer<QWidget> window = windowInUse();
    if (!window || PictureWindow::isCovered(screenOf(window))) return; // an audience would read it
    Queue::main().async([=] { // behind the click or key itself, which would end it
        if (window) showToolTip(window->mapToGlobal(QPoint(window->width() * 2 / 5, 70)), text, *window, {}, 6000);
    });
}

const MenuEntry entries[] = {
    {"Show", 10, "Show Settings…", "showShowSettings:", "Ctrl+I"},
    {"Show", 11, "Open Remote Control", "showRemoteControl:"},

    {"Layers", 0, "Add Layer…", "showLayerTemplatesRepository:", "Ctrl+Shift+L"},
    {"Layers", 1, "Duplicate Layer", "duplicateLayer:", "Ctrl+D"},
    {"Layers", 2, "Rename Layer", "editLayerName:"},
    {"Layers", 3, "Delete Layer", "deleteLayers:"},
    {"Layers", 10, "Switch On Layer", "toggleLiveStateOfSelectedLayer:", "Ctrl+L"},
    {"Layers", 11, "Expand Layer", "toggleExpandedStateOfSelectedLayer:"},
    {"Layers", 12, "Background Color", "changeBackgroundColorOfSelectedLayer:", {}, 3214},
    {"Layers", 20, "Select Layer Above", "selectLayerAbove:", "Ctrl+Up", 0, true},
    {"Layers", 21, "Select Layer Below", "selectLayerBelow:", "Ctrl+Down", 0, true},
    {"Layers", 30, "Bring to Front", "bringLayerToFront:"},
    {"Layers", 31, "Bring Forward", "bringLayerForward:"},
    {"Layers", 32, "Send Backward", "sendLayerBackward:"},
    {"Layers", 33, "Send to Back", "sendLayerToBack:"},
    {"Layers", 40, "Add Variant", "addSetting:", "Ctrl+Shift+D"},
    {"Layers", 41, "Rename Variant", "editSettingName:"},
    {"Layers", 42, "Remove Variant", "removeSetting:"},
    {"Layers", 43, "Select Previous Variant", "selectPreviousSetting:", "Ctrl+PgUp", 0, true},
    {"Layers", 44, "Select Next Variant", "selectNextSetting:", "Ctrl+PgDown", 0, true},
    {"Layers", 45, "Select Live Variants", "selectAllActiveSettings:"},
    {"Layers", 50, "Hide Layer Sets", "toggleLayerSets:"},

    {"Sources", 0, "Add Source…", "showSourceTemplatesRepository:"},
    {"Sources", 1, "Add Media…", "addMedia:", "Ctrl+Shift+M"},
    {"Sources", 2, "Add Video Source", "addVideoSource:"},
    {"Sources", 3, "Add Audio Source", "addAudioSource:"},
    {"Sources", 4, "Add Screen Capture", "addScreenCaptureSource:"},
    {"Sources", 5, "Add Window Capture", "addWindowCaptureSource:"},
    {"Sources", 10, "Duplicate Source", "contextMenuDuplicateSource:"},
    {"Sources", 11, "Rename Source", "renameSource:"},
    {"Sources", 12, "Delete Source", "removeSelectedSourceItems:"},
    {"Sources", 20, "Expand Source", "toggleSourceExpanded:"},
    {"Sources", 21, "Add Filter…", "addFilterToSource:"},
    {"Sources", 22, "Show in Files", "revealSourceInFinder:"},
    {"Sources", 30, "New Group", "newGroup:"},
    {"Sources", 31, "Rename Group", "renameGroup:"},
    {"Sources", 32, "Delete Group", "contextMenuRemoveGroup:"},
    {"Sources", 40, "Hide Sources", "toggleSourceRepository:"},

    {"Outputs", 0, "Add Output Destination…", "showOutputDestinationTemplatesRepository:"},
    {"Outputs", 10, "Duplicate Output Destination", "duplicateOutputDestination:"},
    {"Outputs", 11, "Rename Output Destination", "renameOutputDestination:"},
    {"Outputs", 12, "Delete Output Destination", "deleteOutputDestination:"},
    {"Outputs", 20, "Start Recording", "startOrStopRecording:"},
    {"Outputs", 21, "Start Streaming", "startOrStopStreaming:"},
    {"Outputs", 22, "Start Playout", "startOrStopPlayback:"},
    {"Outputs", 23, "Start Fullscreen", "startOrStopFullscreen:"},
    {"Outputs", 24, "Start NDI Sender", "startOrStopNDISender:"},

    {"Window", 22, "Audio Mixes", "showAudioMixPanel:"},
    {"Window", 40, "Show Live Output in Window", "showOutputPreviewPanel:"},
    {"Window", 41, "Float Live Output Window on Top", "floatOutputPanel:"},
    {"Window", 42, "Hide Title Bar of Live Output Window", "hideOutputPanelTitleBar:"},
    {"Window", 50, "Show Selected Layer in Window", "showLayerPreviewPanel:"},
    {"Window", 51, "Float Selected Layer Window on Top", "floatLayerPanel:"},
    {"Window", 52, "Hide Title Bar of Selected Layer Window", "hideLayerPanelTitleBar:"},
    {"Window", 60, "Show Multiview", "toggleMultiView:"},
    {"Window", 61, "Show Multiview Panel", "showMultiviewPanel:"},
    {"Window", 62, "Float Multiview Panel on Top", "floatMultiviewPanel:"},
    {"Window", 70, "Show Render Performance Monitor", "showRenderPerformanceMonitor:"},
    {"Window", 71, "Show Sources Performance Monitor", "showSourcesPerformanceMonitor:"},
};

const bool added = std::ranges::all_of(entries, [](const MenuEntry& entry) { return addMenuEntry(entry); });

Responder::Validate checkedWhen(std::function<bool()> isOn) {
    return [isOn](MenuItem& item) {
        item.setState(isOn());
        return true;
    };
}

} // namespace

DocumentMenus::DocumentMenus(DocumentWindows& windows) : show_(windows.show()) {
    const auto& window = *windows.windowController;
    addUndoActions();
    addBackgroundColorAction(window.layerColumn->layerStackViewController);
    for (const MenuEntry& entry : entries) {
        if (entry.menu == "Layers") forward(entry.action, window.layerColumn->layerStackViewController.get());
        if (entry.menu == "Sources") forward(entry.action, window.sourceRepositoryViewController.get());
    }

    const auto outputs = window.programColumn->outputDestinationViewController;
    const auto hasSelection = [outputs](MenuItem&) { return outputs->hasSelection(); };
    addAction(
        "renameOutputDestination:", [outputs](auto&) { outputs->renameSelectedOutputDestination(); }, hasSelection);
    addAction(
        "duplicateOutputDestination:", [outputs](auto&) { outputs->duplicateSelectedOutputDestination(); },
        hasSelection);
    addAction(
        "deleteOutputDestination:", [outputs](auto&) { outputs->minusButtonClicked(); }, hasSelection);

    addPanelActions("Output", windows.programPanelController, "Show Live Output in Window", "Hide Live Output Window");
    addPanelActions("Layer", windows.layerPreviewPanelController, "Show Selected Layer in Window",
                    "Hide Selected Layer Window");
    addPanelActions("Multiview", windows.multiviewPanelController, "Show Multiview Panel", "Hide Multiview Panel");
    addMonitorActions(windows);
}

void DocumentMenus::addMonitorActions(DocumentWindows& windows) {
    for (const auto& [monitor, name] :
         {std::pair<DocumentWindows::Monitor, QString>(DocumentWindows::RenderMonitor, "Render"),
          {DocumentWindows::SourcesMonitor, "Sources"}})
        addAction(
            "show" + name + "PerformanceMonitor:",
            [&windows, monitor = monitor](auto&) { windows.toggleMonitor(monitor); },
            [&controller = windows.monitors[monitor], name = name](MenuItem& item) {
                item.setTitle((controller && isInSight(*controller) ? "Hide " : "Show ") + name +
                              " Performance Monitor");
                return true;
            });
}

Responder* DocumentMenus::nextResponder() const {
    return dynamic_cast<Responder*>(show_.lock().get());
}

// Unless the action has its answer already, or the target has none.
void DocumentMenus::forward(const QString& action, Responder* target) {
    if (answers(action) || !target->answers(action)) return;
    addAction(
        action, [=](const ActionSender& sender) { target->perform(action, sender); },
        [=](MenuItem& item) { return target->validate(action, item); });
}

void DocumentMenus::addUndoActions() {
    const auto add = [this](const QString& action, void (UndoManager::*run)(), bool (UndoManager::*isPossible)() const,
                            QString (UndoManager::*title)() const) {
        const auto manager = [show = show_] { return show.expired() ? nullptr : show.lock()->undoManager(); };
        addAction(
            action,
            [=](auto&) {
                const auto undo = manager();
                if (!undo) return;
                const Token passedOver = NotificationCenter::shared().observe(
                    undo.get(), UndoManagerDidPassOverNotification, undo.get(), [](Notification& step) {
                        tellOverWindow(
                            QStringLiteral("“%1” stays as it is: it is in use, or remote control has changed it.")
                                .arg(step.userInfo.value(UndoManagerStepNameKey).toString()));
                    });
                const Token kept = NotificationCenter::shared().observe(
                    undo.get(), HYDocumentDidKeepOutputDestinationNotification, nullptr, [](Notification&) {
                        tellOverWindow(QStringLiteral("Undo does not remove an output that is running."));
                    });
                (*undo.*run)();
            },
            [=](MenuItem& item) {
                const auto undo = manager();
                if (undo) item.setTitle((*undo.*title)());
                return undo && (*undo.*isPossible)();
            });
    };
    add("undo:", &UndoManager::undo, &UndoManager::canUndo, &UndoManager::undoMenuItemTitle);
    add("redo:", &UndoManager::redo, &UndoManager::canRedo, &UndoManager::redoMenuItemTitle);
}

// The item has no command of its own: whenever it is validated, it gets the colours as its submenu.
void DocumentMenus::addBackgroundColorAction(const Ref<HYLayerStackViewController>& stack) {
    addAction(
        "changeBackgroundColorOfSelectedLayer:", [](auto&) {},
        [this, stack](MenuItem& item) {
            if (!item.submenu()) item.setSubmenu(new Menu({}, qobject_cast<QWidget*>(item.parent())));
            stack->updateBackgroundColorMenu(*item.submenu());
            const auto show = show_.lock();
            return show && show->layers->selectedLayer();
        });
}

void DocumentMenus::addPanelActions(const QString& name, const Ref<HYPreviewPanelController>& panel,
                                    const QString& showTitle, const QString& hideTitle) {
    addAction(
        "show" + name + (name == "Multiview" ? "Panel:" : "PreviewPanel:"),
        [panel](auto&) { panel->togglePreviewPanelOpenState(); },
        [=](MenuItem& item) {
            item.setTitle(panel->isPanelInSight() ? hideTitle : showTitle);
            return true;
        });
    addAction(
        "float" + name + "Panel:", [panel](auto&) { panel->floatPanel(); },
        checkedWhen([panel] { return panel->previewPanelFloatOnTop(); }));
    addAction(
        "hide" + name + "PanelTitleBar:", [panel](auto&) { panel->hidePanelTitleBar(); },
        checkedWhen([panel] { return panel->previewPanelHideTitleBar(); }));
}

} // namespace vela
