#pragma once

#include "app/base/uikit/controls/views/DragWatch.h"
#include "app/kinds/capture/cropping/HYCroppingDataSource.h"
#include "platform/object/Object.h"
#include "platform/object/UndoTurnHold.h"

#include <QWidget>

namespace vela {

// A red crop frame that is dragged by its corners, edges and inside, and nudged with the arrow keys. It lies over a
// picture, or over the child views that the owner puts in; their mouse events count when they ignore them. Units are
// those of the picture, else of the view, from the top left.
class HYWindowCaptureSourceCroppingCanvasView : public QWidget {
public:
    enum HitPart { Nothing = -1, Inside, BottomLeft, BottomRight, TopLeft, TopRight, Top, Bottom, Left, Right };
    explicit HYWindowCaptureSourceCroppingCanvasView(QWidget* parent = nullptr);

    // An object that is a HYCroppingDataSource; any other is none. Held weakly, and the frame follows it.
    void setDataSource(const Ref<Object>& dataSource);
    Ref<HYCroppingDataSource> dataSource() const { return dataSource_.lock(); }
    // Whether the frame is shown, above all children. Editing does not depend on it.
    void setIsCroppingEnabled(bool isEnabled);
    bool isCroppingEnabled() const { return !markerLayer_->isHidden(); }
    QWidget* markerLayer() const { return markerLayer_; }

    // The view takes the picture's size times the magnification. A null or tiny picture leaves the size as it is.
    void updateWithNewImage(const QImage& image);
    void setMagnification(double magnification);
    double magnification() const { return magnification_; }
    QSize contentSize() const { return contentSize_.isValid() ? contentSize_ : size(); }

    void resetCropping();
    HitPart hitPartForLocation(const QPointF& location) const;

protected:
    void paintEvent(QPaintEvent*) override;
    void resizeEvent(QResizeEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QRect cropFrame() const;
    QPointF mouseLocationForEvent(const QMouseEvent& event) const;
    // Dropped as a whole when the frame would leave the content.
    void cropTo(const QRect& frame);
    void drawMarkers();

    QWidget* const markerLayer_;
    Weak<HYCroppingDataSource> dataSource_;
    std::vector<Token> observers_;
    QImage image_;
    QSize contentSize_;
    double magnification_ = 1;
    HitPart mouseHitPart_ = Nothing;
    QPointF lastDragLocation_, fractionError_;
    std::optional<UndoTurnHold> undoHold_; // during a drag
    DragWatch drag_{this, [this] { undoHold_.reset(); }};
};

} // namespace vela
