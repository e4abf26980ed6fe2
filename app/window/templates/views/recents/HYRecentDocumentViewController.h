#pragma once

#include "platform/ui/OutlineView.h"
#include "platform/ui/ViewController.h"

namespace vela {

class Button;

// The shows that were open last.
class HYRecentDocumentViewController : public ViewController, private OutlineSource {
public:
    HYRecentDocumentViewController();
    ~HYRecentDocumentViewController() override;

protected:
    QWidget* loadView() override;
    void viewDidAppear() override { list_->setFocus(); }

private:
    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override;
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override;
    int heightOf(const Ref<Object>&) override { return 80; }
    Menu* contextMenu(OutlineView& outline) override;

    QWidget* makeButtons();
    void loadRecentDocuments();
    void openSelectedDocument();

    OutlineView* list_ = nullptr;
    Button* openDocumentButton_ = nullptr;
    QList<Ref<Object>> recentDocuments_;
    std::unique_ptr<Menu> menu_;
    Token recentDocumentsDidChangeObserver_;
};

// Posted on the main thread when the user wants a new show instead of a recent one.
inline const QString ForcedTemplateSelectionDidChange = QStringLiteral("forcedTemplateSelectionDidChange");

} // namespace vela
