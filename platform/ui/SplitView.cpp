#include "platform/ui/SplitView.h"

#include "platform/data/UserDefaults.h"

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

void SplitView::setDividerThickness(int points) {
    setHandleWidth(points);
}

void SplitView::setAutosaveName(const QString& name) {
    const QString key = "NSSplitView Subview Frames " + name;
    QList<int> places;
    for (const QVariant& size : UserDefaults::standard().value(key).toList()) places.append(size.toInt());
    if (places.size() == count()) setSizes(places);
    connect(this, &QSplitter::splitterMoved, this, [this, key] {
        QVariantList sizes;
        for (int size : this->sizes()) sizes.append(size);
        UserDefaults::standard().setValue(key, sizes);
    });
}

void SplitView::setCollapsed(int view, bool collapsed) {
    if (collapsed == isCollapsed(view)) return;
    QList<int> now = sizes();
    const int neighbour = view ? view - 1 : 1;
    sizesBefore_.resize(count());
    if (collapsed) sizesBefore_[view] = now[view];
    const int change = collapsed ? -now[view] : std::max(sizesBefore_[view], widget(view)->sizeHint().width());
    now[view] += change;
    if (neighbour < now.size()) now[neighbour] -= change;
    setSizes(now);
}

} // namespace vela
