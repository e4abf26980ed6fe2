#pragma once

#include "app/kinds/media/movies/views/HYRangeControl.h"

namespace vela {

// Draws a frame around the selection, whose sides are the handles.
class HYFramedSelectionRangeControl : public HYRangeControl {
public:
    explicit HYFramedSelectionRangeControl(QWidget* parent = nullptr);
    QRectF lowerHandleRect() const override;
    QRectF upperHandleRect() const override;

protected:
    void drawHandles(QPainter& painter) const override;
};

} // namespace vela
