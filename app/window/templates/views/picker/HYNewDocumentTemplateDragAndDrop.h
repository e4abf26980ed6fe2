#pragma once

#include "app/base/uikit/controls/views/HYThemeView.h"

#include <functional>

namespace vela {

// A view onto which the user drops a template's file. It has a frame while anything is held over it.
class HYNewDocumentTemplateDragAndDrop : public HYThemeView {
public:
    explicit HYNewDocumentTemplateDragAndDrop(std::function<void(const QUrl& file)> userDraggedNewTemplate);
    bool isReceivingDrag() const { return frame_->isVisibleTo(this); }

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent*) override { frame_->hide(); }
    void dropEvent(QDropEvent* event) override;

private:
    const std::function<void(const QUrl&)> userDraggedNewTemplate_;
    QWidget* const frame_;
};

} // namespace vela
