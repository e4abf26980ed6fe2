#include "platform/ui/SplitView.h"

#include <QPainter>

namespace vela {

namespace {

class Divider : public QSplitterHandle {
public:
    using QSplitterHandle::QSplitterHandle;

protected:
    void paintEvent(QPaintEvent*) override {
        const int thickness = splitter()->handleWidth();
        if (!thickness) return;
        QRect line = rect(); // as wide as can be grabbed
        if (orientation() == Qt::Horizontal)
            line = {(width() - thickness) / 2, 0, thickness, height()};
        else
            line = {0, (height() - thickness) / 2, width(), thickness};
        QPainter(this).fillRect(line, palette().color(QPalette::Dark));
    }
};

} // namespace

SplitView::SplitView(Qt::Orientation orientation, QWidget* parent) : QSplitter(orientation, parent) {
    setHandleWidth(1);
}

QSplitterHandle* SplitView::createHandle() {
    return new Divider(orientation(), this);
}

} // namespace vela
