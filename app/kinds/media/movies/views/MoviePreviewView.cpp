#include "app/kinds/media/movies/views/MoviePreviewView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "platform/ui/Button.h"

#include <QGraphicsOpacityEffect>
#include <QMouseEvent>
#include <QPainter>

namespace vela {

MoviePreviewView::MoviePreviewView(Button* playButton) : playButton_(playButton), dimming_(new QGraphicsOpacityEffect) {
    setFixedSize(pictureSize);
    playButton->setParent(this);
    playButton->move(rect().center() - playButton->rect().center());
    playButton->setGraphicsEffect(dimming_);
    dimming_->setOpacity(1);
    fade_.setDuration(250);
    connect(&fade_, &QVariantAnimation::valueChanged, dimming_,
            [this](const QVariant& opacity) { dimming_->setOpacity(opacity.toDouble()); });
}

void MoviePreviewView::setPicture(const QImage& picture) {
    picture_ = picture;
    update();
}

void MoviePreviewView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), themeFor(this).wellColor);
    QRect place({}, picture_.size().scaled(size(), Qt::KeepAspectRatio));
    place.moveCenter(rect().center());
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(place, picture_);
}

void MoviePreviewView::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) playButton_->click();
}

void MoviePreviewView::fadeButtonTo(double opacity) {
    fade_.stop();
    fade_.setKeyValues({{0, dimming_->opacity()}, {1, opacity}});
    fade_.start();
}

} // namespace vela
