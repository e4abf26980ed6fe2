#include "app/window/opengl/CardChoice.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/MenuEntries.h"
#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/core/show/ShowAttachment.h"
#include "app/launch/HYAppDelegate.h"
#include "app/window/opengl/HYRenderingEngineManager.h"
#include "platform/data/Bundle.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/Log.h"
#include "platform/ui/Alert.h"

#include <QDir>

namespace vela {

namespace {

using Manager = HYRenderingEngineManager;

void checkLaptopLidClosed() {
    for (const QFileInfo& lid : QDir("/proc/acpi/button/lid").entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        QFile state(lid.filePath() + "/state");
        if (!state.open(QIODevice::ReadOnly) || !state.readAll().contains("closed")) continue;
        velaLog(LogRendering, 2,
                QStringLiteral("Warning: Laptop lid is closed. Using different OpenGL configuration."));
        HYOpenGLPFAAllowOfflineRenderers = false;
    }
}

void connectRendererSubmenu() {
    Manager::whenReady([](Manager& manager) {
        HYAppDelegate* application = HYAppDelegate::shared();
        if (!application) return;
        Menu* menu = application->mainMenu().itemWithTitle("velaCast")->submenu()->itemWithTitle("Renderer")->submenu();
        menu->setNeedsUpdate([&manager](Menu& menu) { updateRendererSubmenu(menu, manager); });
    });
}

QString text(const char* key, const char* otherwise) {
    return Bundle::main().localizedString(key, otherwise, "Document");
}

void warn(const QString& identifier, Alert alert, Block onSecondButton = {}) {
    if (UserDefaults::standard().boolValue(identifier)) return;
    alert.style = Alert::Critical;
    alert.showsSuppressionButton = true;
    alert.beginSheet(nullptr, [identifier, onSecondButton](int response, bool isSuppressed) {
        if (isSuppressed) UserDefaults::standard().setValue(identifier, true);
        if (response == Alert::SecondButton && onSecondButton) onSecondButton();
    });
}

class GPUValidation : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;
    void showWindows() override {
        timer_ = Timer::once(Queue::main(), Seconds(0.5), [] { Manager::whenReady(validateGPU); });
    }
    void cleanup() override { timer_.cancel(); }

private:
    Timer timer_;
};

const bool added = addMenuEntry({"velaCast/Renderer", 22, "None", "changeRenderer:"}) &&
                   LaunchSteps::provide("RendererContext", checkLaptopLidClosed) &&
                   LaunchSteps::provide("RendererMenu", connectRendererSubmenu) && addShowAttachment<GPUValidation>();

} // namespace

void updateRendererSubmenu(Menu& menu, Manager& manager) {
    menu.clear();
    if (manager.rendererIDs().isEmpty()) menu.addItem("None")->setEnabled(false);
    for (const int identifier : manager.rendererIDs()) {
        const QVariant title = manager.infoForRendererID(identifier).value(HYRenderingEngineManagerRendererDisplayName);
        MenuItem* item = menu.addItem(MenuItem::withValue(title.toString(), identifier));
        item->setState(identifier == manager.usedRendererID);
        item->setHandler([&manager, identifier](MenuItem&) { manager.usedRendererID = identifier; });
    }
}

void validateGPU(Manager& manager) {
    const QString name =
        manager.infoForRendererID(manager.usedRendererID).value(HYRenderingEngineManagerRendererName).toString();
    if (name.contains("Intel GMA"))
        return warn("Do not show Intel GMA alert",
                    {text("IntelGMAAlertTitle", "Slow Graphics Processor Found."),
                     text("IntelGMAAlertMessage",
                          "velaCast cannot work properly because the onboard graphics subsystem of your computer is "
                          "too slow. This computer is not supported by velaCast.\n\nYou can continue and set up this "
                          "document, but you should not use this computer for recording or broadcasting."),
                     {text("IntelGMAAlertOKButton", "Continue")}});
    if (!name.contains("NVIDIA GeForce 9400M")) return;
    for (const int other : manager.rendererIDs()) {
        if (manager.infoForRendererID(other).value(HYRenderingEngineManagerRendererDisplayName).toString() !=
            "NVIDIA GeForce 9600M GT")
            continue;
        return warn(
            "Do not show slow NVIDIA alert",
            {text("NVIDIA9400AlertTitle", "Running On Slow Graphics Processor."),
             text("NVIDIA9400AlertMessage",
                  "velaCast needs a fast graphics processor for optimum performance. Your computer has two "
                  "graphics processors, a slower and a faster one. Unfortunately the slow one is currently "
                  "selected.\n\nYou may continue and accept bad performance, but is strongly recommended that "
                  "your switch to the faster processor."),
             {text("NVIDIA9400AlertOKButton", "Continue"), text("NVIDIA9400AlertSwitchButton", "Switch Now...")}},
            [&manager, other] { manager.usedRendererID = other; });
    }
}

} // namespace vela
