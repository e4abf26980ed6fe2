#pragma once

#include "platform/ui/Button.h"

namespace vela {

// One of the places over a row where a dragged item can be dropped. Several beside each other form one bar. The state
// is on while the item is above it.
class HYDropTargetVisualisationButton : public Button {
    Q_OBJECT
public:
    HYDropTargetVisualisationButton(const QString& title, const QString& inputKey, QWidget* parent = nullptr);

    const QString inputKey; // what a drop here sets
    void setEnds(bool isLeftEnd, bool isRightEnd);
    QSize sizeHint() const override { return {0, 10000}; } // as high as there is room

protected:
    void paintEvent(QPaintEvent*) override;

private:
    bool isLeftEnd_ = true, isRightEnd_ = true;
};

} // namespace vela
