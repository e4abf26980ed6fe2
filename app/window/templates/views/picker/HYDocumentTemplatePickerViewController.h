#pragma once

#include "app/base/shell/windows/HYiOSSchemePresentationAnimator.h"
#include "app/window/templates/HYDocumentTemplateViewModel.h"
#include "platform/ui/OutlineView.h"

namespace vela {

class HYCreateNewDocumentFromTemplateViewController;
enum class HYFileAction;

// All templates in one list. While one is selected, the panel that makes a show of it stands below; at first it is the
// blank show.
class HYDocumentTemplatePickerViewController : public ViewController, private OutlineSource {
public:
    HYDocumentTemplatePickerViewController();
    ~HYDocumentTemplatePickerViewController() override;

protected:
    QWidget* loadView() override;
    void viewWillAppear() override;
    void viewDidAppear() override;
    void viewDidDisappear() override { list_->selectRows({}); }

private:
    struct Row;
    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override;
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override;
    int heightOf(const Ref<Object>& item) override;
    bool isSelectable(const Ref<Object>& item) override;
    Menu* contextMenu(OutlineView& outline) override;

    // What is selected stays so, if it is still there.
    void reloadTemplates();
    // When their index has come. The selected row and the panel stay.
    void addDownloadableTemplates();
    void readRows();
    Ref<Row> rowAt(int index) const;
    void selectionDidChange();
    void presentPanel();
    void dismissPanel();

    void downloadButtonPressed(const QString& identifier);
    void cancelDownloadButtonPressed(const QString& identifier);
    void handleFileAction(HYFileAction action, const Ref<Row>& row);
    void userDraggedNewTemplate(const QUrl& url);
    // Reloads, or tells the user what went wrong.
    void fileActionDidEnd(const Error& error, const QString& failure = "The template creation failed.");

    HYDocumentTemplateViewModel templateViewModel_;
    HYiOSSchemePresentationAnimator newDocumentAnimator_;
    Ref<HYCreateNewDocumentFromTemplateViewController> panel_; // while it is shown
    OutlineView* list_ = nullptr;
    QList<Ref<Object>> rows_;
    std::unique_ptr<Menu> menu_;
    Token templatesDidChangeObserver_;
};

} // namespace vela
