#include "app/base/uikit/controls/windows/HYBadgedToolbarItem.h"

#include "platform/ui/Images.h"

#include <QPainter>

namespace vela {

class HYBadgedToolbarItem::Badge : public QWidget {
public:
    explicit Badge(QWidget* parent) : QWidget(parent) { setAttribute(Qt::WA_TransparentForMouseEvents); }
    QIcon image;

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        drawImage(painter, QRectF(rect()), image);
    }
};

HYBadgedToolbarItem::HYBadgedToolbarItem(QWidget* view, const QString& label, QWidget* parent)
    : ToolbarItem(view, label, parent), badge_(new Badge(this)) {
    badge_->hide();
}

void HYBadgedToolbarItem::setBadgeImage(const QIcon& image) {
    badge_->image = image;
    badge_->resize(imageSize(image).toSize());
    badge_->setVisible(!image.isNull());
    badge_->update();
    placeBadge();
}

void HYBadgedToolbarItem::placeBadge() {
    const QRect place = view()->geometry();
    badge_->move(place.right() + 1 - badge_->width(), place.top());
    badge_->raise();
}

} // namespace vela
