#pragma once

#include "ui/OutlineView.h"
#include "ui/ViewController.h"

#include <QUrl>

namespace vela {

// The list of recent recordings. Answers "open:", "showInFinder:", "delete:" and "deleteAll:" for the URL that the
// sender stands for, else for the selected row.
class HYRecordingsViewController : public ViewController, private OutlineSource {
public:
    HYRecordingsViewController();

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override;
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override;
    int heightOf(const Ref<Object>&) override { return 46; }
    QList<DragItem> dragItemsFor(const QList<Ref<Object>>& items) override;
    DragOperations dragOperations() override { return DragCopy; }
    Menu* contextMenu(OutlineView& outline) override;

    void addFileAction(const QString& action, std::function<void(const QUrl&)> run);
    QUrl selectedURL() const;
    void listDidChange();

    QPointer<OutlineView> recordingsView_;
    Menu *contextMenu_ = nullptr, *openWithMenu_ = nullptr;
    QList<Ref<Object>> entries_;
    Token token_;
};

} // namespace vela
