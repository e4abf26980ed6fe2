#include "ui/Toolbar.h"

#include "ui/Images.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>

namespace vela {

class ToolbarItem::Badge : public QWidget {
public:
    explicit Badge(QWidget* parent) : QWidget(parent) { setAttribute(Qt::WA_TransparentForMouseEvents); }
    QIcon image;

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        drawImage(painter, QRectF(rect()), image);
    }
};

ToolbarItem::ToolbarItem(QWidget* view, const QString& label, QWidget* parent) : QWidget(parent), view_(view) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(3);
    column->addWidget(view, 0, Qt::AlignCenter);
    if (label.isEmpty()) return;
    auto* text = new QLabel(label);
    QFont small = text->font();
    small.setPointSizeF(small.pointSizeF() * 0.85);
    text->setFont(small);
    column->addWidget(text, 0, Qt::AlignHCenter);
}

void ToolbarItem::setMinSize(const QSize& size) {
    setMinimumSize(size);
}

void ToolbarItem::setMaxSize(const QSize& size) {
    setMaximumSize(size);
}

void ToolbarItem::setBadgeImage(const QIcon& image) {
    if (!badge_) badge_ = new Badge(this);
    badge_->image = image;
    badge_->resize(imageSize(image).toSize());
    badge_->setVisible(!image.isNull());
    badge_->update();
    placeBadge();
}

void ToolbarItem::placeBadge() {
    if (!badge_) return;
    const QRect place = view_->geometry();
    badge_->move(place.right() + 1 - badge_->width(), place.bottom() + 1 - badge_->height());
    badge_->raise();
}

Toolbar::Toolbar(QWidget* parent) : QWidget(parent), row_(new QHBoxLayout(this)) {
    row_->setContentsMargins(12, 6, 12, 6);
    row_->setSpacing(10);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

ToolbarItem* Toolbar::addItem(QWidget* view, const QString& label) {
    auto* item = new ToolbarItem(view, label);
    row_->addWidget(item);
    return item;
}

void Toolbar::addSpace(int points) {
    row_->addSpacing(points);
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
