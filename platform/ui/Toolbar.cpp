#include "platform/ui/Toolbar.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>

namespace vela {

ToolbarItem::ToolbarItem(QWidget* view, const QString& label, QWidget* parent) : QWidget(parent), view_(view) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(3);
    column->addWidget(view, 0, Qt::AlignCenter);
    if (label.isEmpty()) return;
    auto* text = new QLabel(label);
    QFont small = text->font();
    small.setPixelSize(11);
    text->setFont(small);
    column->addWidget(text, 0, Qt::AlignHCenter);
}

void ToolbarItem::setMinSize(const QSize& size) {
    setMinimumSize(size);
}

void ToolbarItem::setMaxSize(const QSize& size) {
    setMaximumSize(size);
}

Toolbar::Toolbar(QWidget* parent) : QWidget(parent), row_(new QHBoxLayout(this)) {
    row_->setContentsMargins(12, 6, 12, 6);
    row_->setSpacing(10);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

ToolbarItem* Toolbar::addItem(QWidget* view, const QString& label) {
    auto* item = new ToolbarItem(view, label);
    addItem(item);
    return item;
}

void Toolbar::addItem(ToolbarItem* item) {
    row_->addWidget(item);
}

void Toolbar::addFlexibleSpace() {
    row_->addStretch();
}

void Toolbar::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), palette().color(QPalette::Window));
    painter.fillRect(0, height() - 1, width(), 1, palette().color(QPalette::Dark));
}

} // namespace vela
