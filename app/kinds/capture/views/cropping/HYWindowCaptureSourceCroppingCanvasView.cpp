#include "app/kinds/capture/views/cropping/HYWindowCaptureSourceCroppingCanvasView.h"

#include "platform/threads/MainThread.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <cmath>

namespace vela {

using Canvas = HYWindowCaptureSourceCroppingCanvasView;

namespace {

constexpr int grip = 12, leastSide = 57, leastPictureSide = 10, barLength = 18, barWidth = 4;

QRect dragged(const QRect& frame, Canvas::HitPart part, int dx, int dy) {
    const auto moves = [part](auto... parts) { return int(part == Canvas::Inside || ((part == parts) || ...)); };
    return frame.adjusted(dx * moves(Canvas::Left, Canvas::TopLeft, Canvas::BottomLeft),
                          dy * moves(Canvas::Top, Canvas::TopLeft, Canvas::TopRight),
                          dx * moves(Canvas::Right, Canvas::TopRight, Canvas::BottomRight),
                          dy * moves(Canvas::Bottom, Canvas::BottomLeft, Canvas::BottomRight));
}

} // namespace

Canvas::HYWindowCaptureSourceCroppingCanvasView(QWidget* parent) : QWidget(parent), markerLayer_(new QWidget(this)) {
    setFocusPolicy(Qt::StrongFocus);
    setAccessibleName("Crop frame");
    markerLayer_->setObjectName("Marker Layer");
    markerLayer_->setAttribute(Qt::WA_TransparentForMouseEvents);
    markerLayer_->installEventFilter(this);
    markerLayer_->show();
}

void Canvas::setDataSource(const Ref<Object>& dataSource) {
    dataSource_ = std::dynamic_pointer_cast<HYCroppingDataSource>(dataSource);
    observers_.clear();
    markerLayer_->update();
    if (dataSource_.expired()) return;
    const auto redraw = [markers = QPointer(markerLayer_)] {
        if (markers) markers->update();
    };
    for (const char* key : {"cropLeft", "cropRight", "cropTop", "cropBottom"})
        observers_.push_back(dataSource->observe(
            dataSource.get(), key, New, [redraw](const Change&) { dispatch_async_to_main_if_needed(redraw); }));
}

void Canvas::setIsCroppingEnabled(bool isEnabled) {
    markerLayer_->setVisible(isEnabled);
    markerLayer_->raise();
}

void Canvas::updateWithNewImage(const QImage& image) {
    image_ = image;
    if (std::min(image.width(), image.height()) >= leastPictureSide) contentSize_ = image.size();
    setMagnification(magnification_);
}

void Canvas::setMagnification(double magnification) {
    if (contentSize_.isValid()) {
        magnification_ = magnification;
        resize(contentSize_ * magnification);
    }
    update();
}

// ---- Editing

QRect Canvas::cropFrame() const {
    const auto source = dataSource();
    return (source ? source->cropEdges() : CropEdges()).visibleArea(contentSize());
}

void Canvas::cropTo(const QRect& frame) {
    const QRect whole({}, contentSize());
    const auto source = dataSource();
    if (!source || !whole.contains(frame)) return;
    source->setCropEdges({frame.left(), whole.right() - frame.right(), frame.top(), whole.bottom() - frame.bottom()});
    source->croppingValuesCalculationFinished();
}

void Canvas::resetCropping() {
    if (const auto source = dataSource()) source->resetCropping();
}

Canvas::HitPart Canvas::hitPartForLocation(const QPointF& location) const {
    const QRectF frame = cropFrame();
    if (!frame.contains(location)) return Nothing;
    const double reach = grip / std::min(magnification_, 1.0); // a small picture is no harder to grab
    const bool isLeft = location.x() < frame.left() + reach, isRight = location.x() >= frame.right() - reach;
    if (location.y() >= frame.bottom() - reach) return isLeft ? BottomLeft : isRight ? BottomRight : Bottom;
    if (location.y() < frame.top() + reach) return isLeft ? TopLeft : isRight ? TopRight : Top;
    return isLeft ? Left : isRight ? Right : Inside;
}

QPointF Canvas::mouseLocationForEvent(const QMouseEvent& event) const {
    return event.position() / magnification_;
}

void Canvas::mousePressEvent(QMouseEvent* event) {
    lastDragLocation_ = mouseLocationForEvent(*event);
    mouseHitPart_ = hitPartForLocation(lastDragLocation_);
    fractionError_ = {};
}

void Canvas::mouseMoveEvent(QMouseEvent* event) {
    if (!(event->buttons() & Qt::LeftButton)) return event->ignore();
    const QPointF location = mouseLocationForEvent(*event);
    const QPointF raw = location - std::exchange(lastDragLocation_, location) + fractionError_;
    const QPoint step(int(std::floor(raw.x())), int(std::ceil(raw.y()))); // towards the bottom left
    fractionError_ = raw - step;
    const QRect frame = dragged(cropFrame(), mouseHitPart_, step.x(), step.y());
    if (!undoHold_) undoHold_.emplace();
    if (std::min(frame.width(), frame.height()) >= leastSide) cropTo(frame);
}

void Canvas::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) undoHold_.reset();
}

void Canvas::keyPressEvent(QKeyEvent* event) {
    static const QMap<int, QPoint> steps{
        {Qt::Key_Left, {-1, 0}}, {Qt::Key_Right, {1, 0}}, {Qt::Key_Up, {0, -1}}, {Qt::Key_Down, {0, 1}}};
    if (event->modifiers() & Qt::ControlModifier) return;
    if (!steps.contains(event->key())) return QWidget::keyPressEvent(event);
    cropTo(cropFrame().translated(steps[event->key()]));
}

// ---- Drawing

void Canvas::resizeEvent(QResizeEvent*) {
    markerLayer_->setGeometry(rect());
    markerLayer_->raise();
}

void Canvas::paintEvent(QPaintEvent*) {
    if (image_.isNull()) return;
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform, magnification_ < 1);
    painter.scale(magnification_, magnification_);
    painter.drawImage(0, 0, image_);
}

bool Canvas::eventFilter(QObject* watched, QEvent* event) {
    if (watched != markerLayer_ || event->type() != QEvent::Paint) return false;
    drawMarkers();
    return true;
}

void Canvas::drawMarkers() {
    const QRect frame = QTransform::fromScale(magnification_, magnification_).mapRect(cropFrame());
    QPainter painter(markerLayer_);
    painter.setPen(Qt::red);
    painter.drawRect(frame.adjusted(0, 0, -1, -1));
    for (const int along : {0, 1, 2}) {
        for (const int side : {0, 1}) {
            painter.fillRect(frame.x() + along * (frame.width() - barLength) / 2,
                             frame.y() + side * (frame.height() - barWidth), barLength, barWidth, Qt::red);
            painter.fillRect(frame.x() + side * (frame.width() - barWidth),
                             frame.y() + along * (frame.height() - barLength) / 2, barWidth, barLength, Qt::red);
        }
    }
}

} // namespace vela
