#include "app/base/uikit/controls/tables/HYScrollView.h"

#include <QWheelEvent>

namespace vela {

HYScrollView::HYScrollView(QWidget* parent) : QScrollArea(parent) {
    setWidgetResizable(true);
    setFrameShape(NoFrame);
}

void HYScrollView::wheelEvent(QWheelEvent* event) {
    if (shouldScroll && !shouldScroll(*event)) return event->ignore();
    QScrollArea::wheelEvent(event);
}

HYEventForwardingScrollView::HYEventForwardingScrollView(QWidget* parent) : HYScrollView(parent) {
    shouldScroll = [](const QWheelEvent&) { return false; };
}

} // namespace vela
