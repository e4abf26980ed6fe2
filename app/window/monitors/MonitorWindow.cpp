#include "app/window/monitors/MonitorWindow.h"

#include "app/base/uikit/controls/HYTheme.h"

#include <QHeaderView>
#include <QStyledItemDelegate>
#include <QTreeWidget>

namespace vela {

namespace {

class CellPainter : public QStyledItemDelegate {
public:
    CellPainter(int loadRole, QObject* parent) : QStyledItemDelegate(parent), loadRole_(loadRole) {}

    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
        return {QStyledItemDelegate::sizeHint(option, index).width(), 22};
    }
    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override {
        QStyledItemDelegate::paint(painter, option, index);
        if (!index.data(loadRole_).isValid()) return;
        const HYTheme& theme = HYTheme::sharedTheme();
        const double load = std::clamp(index.data(loadRole_).toDouble() / 10, 0.0, 1.0);
        QRectF bar = option.rect.adjusted(6, 7, -6, -7);
        painter->fillRect(bar, theme.wellColor);
        bar.setWidth(bar.width() * load);
        painter->fillRect(bar, load < 0.6 ? theme.liveStatePreviewColor : theme.liveStateLiveStartUpColor);
    }

private:
    const int loadRole_;
};

} // namespace

QWidget* MonitorWindow::makeWindow(QWidget* top, const QList<std::pair<QString, int>>& columns) {
    outlineView = new QTreeWidget;
    outlineView->setItemDelegate(new CellPainter(LoadRole, outlineView));
    outlineView->setFrameShape(QFrame::NoFrame);
    outlineView->setUniformRowHeights(true);
    outlineView->setIndentation(22);
    outlineView->setIconSize({15, 15});
    outlineView->setColumnCount(int(columns.size()));
    int width = 0;
    for (int i = 0; i < columns.size(); ++i) {
        outlineView->headerItem()->setText(i, columns[i].first);
        outlineView->setColumnWidth(i, columns[i].second);
        width += columns[i].second;
    }
    outlineView->header()->setStretchLastSection(false);
    outlineView->header()->setSectionResizeMode(0, QHeaderView::Stretch);

    setWidget(top); // its buttons: the window itself is the show's
    auto* window = new QWidget;
    auto* column = new QVBoxLayout(window);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(top);
    column->addWidget(outlineView, 1);
    window->setMinimumSize(width - 80, 260);
    window->resize(width, 440);
    return window;
}

void MonitorWindow::showWindow() {
    window(); // which is made now
    update();
    WindowController::showWindow();
    timer_ = Timer(Queue::main(), Seconds(0.5), [this] {
        if (isVisible()) update();
    });
}

void MonitorWindow::setRows(QTreeWidgetItem& parent, const QStringList& keys) {
    const auto keyAt = [&](int row) { return parent.child(row)->data(0, KeyRole).toString(); };
    for (int row = 0; row < keys.size(); ++row) {
        while (row < parent.childCount() && keyAt(row) != keys[row] && keys.indexOf(keyAt(row), row) < 0)
            delete parent.child(row);
        if (row < parent.childCount() && keyAt(row) == keys[row]) continue;
        auto* item = new QTreeWidgetItem;
        item->setData(0, KeyRole, keys[row]);
        parent.insertChild(row, item);
    }
    while (parent.childCount() > keys.size()) delete parent.child(parent.childCount() - 1);
}

} // namespace vela
