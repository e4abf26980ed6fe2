#include "app/kinds/calls/views/CallWindows.h"

#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/windows/SharedWindows.h"
#include "app/base/shell/windows/WindowControllerFactory.h"
#include "app/core/document/HYDocument.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/show/ShowWindow.h"
#include "app/kinds/calls/HYWebRTCOutputDestination.h"
#include "app/kinds/calls/views/HYVelaDialEditorHelper.h"
#include "app/kinds/calls/views/HYWebRTCOutputDestinationHostPreviewViewController.h"

namespace vela {

namespace {

Ref<HYDocument> currentShow() {
    return HYDocumentController::sharedDocumentController().currentDocument();
}

void showVelaDialSettings(const ActionSender&) {
    if (const auto show = currentShow()) show->attachment<CallWindows>()->showVelaDialSettings();
}

class HYWebRTCOutputDestinationHostWindowController : public WindowController {};

const WindowControllerConfiguration hostWindow{"HYWebRTCOutputDestination",
                                               "HYWebRTCOutputDestinationHostWindowController"};

const bool added = addShowAttachment<CallWindows>() &&
                   addMenuEntry({"Show", 12, "velaDial Settings…", "showVelaDialSettings:"}, showVelaDialSettings,
                                [](MenuItem&) { return currentShow() != nullptr; }) &&
                   ClassRegistry<WindowController>::shared().add<HYWebRTCOutputDestinationHostWindowController>(
                       hostWindow.storyboardName + u'/' + hostWindow.sceneIdentifier);

} // namespace

void CallWindows::showVelaDialSettings() {
    const Ref<Show> owner = show();
    if (!owner) return;
    Ref<WindowController>& controller = velaDialDefaultsWindowController;
    if (!controller) {
        controller = make<WindowController>();
        controller->setContentController(HYVelaDialEditorHelper::getView(owner));
        giveWindow(owner, controller->window());
    }
    controller->window()->setWindowTitle("velaDial Settings: " + owner->displayName());
    showWindowOf(*controller);
}

void CallWindows::showHostWindow(const Ref<HYWebRTCOutputDestination>& output) {
    const auto show = output->context()->document();
    const auto self = show ? show->attachment<CallWindows>() : nullptr;
    if (!self || !output->isLive()) return;
    HostWindow& window = self->hostWindows_[output->uuid()];
    if (!window.controller) {
        window.controller = WindowControllerFactory::create(hostWindow);
        window.controller->setContentController(make<HYWebRTCOutputDestinationHostPreviewViewController>(output));
        giveWindow(show, window.controller->window());
        const auto follow = [windows = self.get(), uuid = output->uuid()](HYLiveState state) {
            if (!isOnAir(state)) windows->hostWindows_.erase(QString(uuid));
        };
        window.stopObservation = output->liveState.observe(self.get(), follow);
    }
    window.controller->window()->setWindowTitle(output->name());
    showWindowOf(*window.controller);
}

void CallWindows::cleanup() {
    velaDialDefaultsWindowController.reset();
    hostWindows_.clear();
}

} // namespace vela
