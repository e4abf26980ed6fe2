#include "launch/HYAppDelegate.h"
#include "show/Show.h"
#include "show/ShowAttachment.h"
#include "views/HYPreviewPanel.h"
#include "views/HYProgramPreviewPanelController.h"

#include <QLayout>
#include <QMenuBar>

namespace vela {
namespace {

// The program panel as the window of its show: it carries the main menu, and the show closes with it.
class ShowPanelController : public HYProgramPreviewPanelController {
public:
    using HYProgramPreviewPanelController::HYProgramPreviewPanelController;

protected:
    void configurePanel(HYPreviewPanel& panel) override {
        if (HYAppDelegate* application = HYAppDelegate::shared())
            panel.window()->layout()->setMenuBar(application->makeMenuBar(panel.window()));
        HYProgramPreviewPanelController::configurePanel(panel);
        panel.shouldClose = [weak = Weak<Show>(hyDocument())] {
            const auto show = weak.lock();
            auto* document = dynamic_cast<Responder*>(show.get());
            return !document || !document->perform(QStringLiteral("closeDocument:"), {}) || show->documentIsClosing();
        };
    }
};

class ProgramWindow : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;

    void showWindows() override {
        if (!controller_) controller_ = make<ShowPanelController>(show());
        controller_->showPreviewPanel();
    }

    void cleanup() override {
        if (const auto controller = std::exchange(controller_, nullptr)) controller->cleanup();
    }

private:
    Ref<ShowPanelController> controller_;
};

const bool added = addShowAttachment<ProgramWindow>();

} // namespace
} // namespace vela
