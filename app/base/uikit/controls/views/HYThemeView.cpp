#include "app/base/uikit/controls/views/HYThemeView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "platform/threads/Log.h"
#include "platform/ui/Images.h"

#include <QPaintEvent>
#include <QPainter>
#include <QPainterPath>

namespace vela {

HYThemeView::HYThemeView(const QColor& backgroundColor, QWidget* parent)
    : QWidget(parent), backgroundColor_(backgroundColor) {}

void HYThemeView::setBackgroundColor(const QColor& color) {
    backgroundColor_ = color;
    update();
}

void HYThemeView::paintEvent(QPaintEvent* event) {
    if (!backgroundColor_.isValid()) {
        velaLog(LogGeneral, 1,
                QStringLiteral("HYThemeView: No background color set for %1")
                    .arg(objectName().isEmpty() ? metaObject()->className() : objectName()));
        backgroundColor_ = Qt::transparent;
    }
    QPainter(this).fillRect(event->rect(), backgroundColor_);
}

HYThemeHeaderView::HYThemeHeaderView(QWidget* parent)
    : HYThemeView(HYTheme::sharedTheme().windowFrameBackgroundColor, parent) {}

void HYThemeHeaderView::paintEvent(QPaintEvent* event) {
    HYThemeView::paintEvent(event);
    const QColor line = HYTheme::sharedTheme().windowContentBackgroundColor;
    QPainter painter(this);
    painter.fillRect(0, 0, width(), 1, line);
    painter.fillRect(width() - 1, 0, 1, height(), line);
}

void HYThemeIconView::setImage(const QIcon& image) {
    image_ = image;
    update();
}

void HYThemeIconView::setLiveState(int liveState) {
    liveState_ = liveState;
    update();
}

void HYThemeIconView::setCornerRadius(double radius) {
    cornerRadius_ = radius;
    update();
}

void HYThemeIconView::paintEvent(QPaintEvent*) {
    const QSizeF own = imageSize(image_);
    if (own.isEmpty()) return;
    const HYTheme& theme = HYTheme::sharedTheme();
    const QSizeF shown = own.scaled(size(), Qt::KeepAspectRatioByExpanding);
    QRectF place(QPointF(), shown);
    place.moveCenter(QRectF(rect()).center());
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    // Filled with the picture: a clipped one would have rough corners.
    const QIcon image = liveState_ < 0 ? image_ : imageTintedWithColor(image_, theme.colorForLiveState(liveState_));
    const double resolution = devicePixelRatio();
    QBrush picture(bitmapOf(imageByResizingToSize(image, shown), resolution));
    QTransform toPlace = QTransform::fromTranslate(place.x(), place.y());
    picture.setTransform(toPlace);
    painter.setPen(Qt::NoPen);
    painter.setBrush(picture);
    painter.drawRoundedRect(rect(), cornerRadius_, cornerRadius_);
}

} // namespace vela
