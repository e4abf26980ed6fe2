#include "app/base/uikit/controls/tables/HYTableView.h"

#include "app/base/uikit/controls/views/HYControlClickableView.h"

#include <QContextMenuEvent>
#include <QMouseEvent>
#include <QPainter>

namespace vela {

namespace {

class RowFrame : public QWidget {
public:
    using QWidget::QWidget;

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(palette().color(QPalette::Highlight).lighter(130), 2));
        painter.drawRoundedRect(QRectF(rect()).adjusted(1, 1, -1, -1), 5, 5);
    }
};

} // namespace

void HYControlClickableOutlineView::mousePressEvent(QMouseEvent* event) {
    if (!allowsMultipleSelection() && isControlClick(*event)) {
        QContextMenuEvent menu(QContextMenuEvent::Mouse, event->position().toPoint(),
                               event->globalPosition().toPoint());
        return contextMenuEvent(&menu);
    }
    OutlineView::mousePressEvent(event);
}

void HYTableView::contextMenuEvent(QContextMenuEvent* event) {
    const int row = rowForMenu(*event);
    QPointer<RowFrame> frame = row < 0 ? nullptr : new RowFrame(viewport());
    if (frame) {
        frame->setAttribute(Qt::WA_TransparentForMouseEvents);
        frame->setGeometry(rectOf(row));
        frame->show();
    }
    HYControlClickableOutlineView::contextMenuEvent(event); // returns when the menu is closed
    delete frame;
}

} // namespace vela
