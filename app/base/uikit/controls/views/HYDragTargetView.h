#pragma once

#include "app/base/uikit/controls/views/HYControlClickableView.h"
#include "platform/object/Object.h"
#include "platform/ui/DragAndDrop.h"

namespace vela {

class HYDragTargetView;

// Decides what may be dropped on a view.
class HYDragTargetDelegate {
public:
    virtual ~HYDragTargetDelegate() = default;
    // While something is dragged above the view: what a drop would do.
    virtual DragOperation validateDrag(HYDragTargetView&, const DragInfo&) { return DragNone; }
    virtual DragOperation draggingEntered(HYDragTargetView& view, const DragInfo& info) {
        return validateDrag(view, info);
    }
    virtual bool performDrag(HYDragTargetView&, const DragInfo&) { return false; }
    // The drag has left the view, or has ended here, with or without a drop.
    virtual void didCancelDrag(HYDragTargetView&) {}
};

// Takes drops, and shows a frame while one would be taken. Only tests call this.
class HYDragTargetView : public HYControlClickableView {
    Q_OBJECT
public:
    explicit HYDragTargetView(QWidget* parent = nullptr);
    void setDelegate(const Weak<HYDragTargetDelegate>& delegate) { delegate_ = delegate; }
    void setDrawDropTargetBoundaries(bool draw) { drawsBoundaries_ = draw; }
    bool isHighlightedAsDropTarget() const { return operation_ != DragNone; }

protected:
    void paintEvent(QPaintEvent*) override;
    void dragEnterEvent(QDragEnterEvent*) override;
    void dragMoveEvent(QDragMoveEvent*) override;
    void dragLeaveEvent(QDragLeaveEvent*) override;
    void dropEvent(QDropEvent*) override;

private:
    void setOperation(DragOperation operation);
    Weak<HYDragTargetDelegate> delegate_;
    DragOperation operation_ = DragNone; // of a drop now
    bool drawsBoundaries_ = true;
};

} // namespace vela
