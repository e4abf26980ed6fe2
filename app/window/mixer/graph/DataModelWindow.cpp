#include "app/window/mixer/graph/DataModelWindow.h"

#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/windows/SharedWindows.h"
#include "app/core/document/HYDocument.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/show/ShowWindow.h"
#include "app/window/mixer/graph/HYDataModelGraphView.h"
#include "platform/ui/WindowController.h"

namespace vela {

namespace {

Ref<HYDocument> currentShow() {
    return HYDocumentController::sharedDocumentController().currentDocument();
}

const bool added =
    addShowAttachment<DataModelWindow>() && addMenuEntry(
                                                {"Window", 25, "Data Model", "showDataModelView:"},
                                                [](const ActionSender&) {
                                                    if (const auto show = currentShow())
                                                        show->attachment<DataModelWindow>()->showDataModelView();
                                                },
                                                [](MenuItem&) { return currentShow() != nullptr; });

} // namespace

void DataModelWindow::showDataModelView() {
    const Ref<Show> owner = show();
    if (!owner) return;
    const bool isNew = !dataModelGraphWindowController;
    if (isNew) dataModelGraphWindowController = make<WindowController>();
    QWidget* window = dataModelGraphWindowController->window();
    if (isNew) {
        (new QVBoxLayout(window))->setContentsMargins(0, 0, 0, 0);
        window->setMinimumSize(800, 500);
        window->resize(800, 500);
        giveWindow(owner, window);
    }
    window->setWindowTitle("Data Model: " + owner->displayName());
    deleteWidget(window->findChild<QWidget*>({}, Qt::FindDirectChildrenOnly));
    window->layout()->addWidget(new HYDataModelGraphView(owner, [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->showDataModelView();
    }));
    showWindowOf(*dataModelGraphWindowController);
}

} // namespace vela
