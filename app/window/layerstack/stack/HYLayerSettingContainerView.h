#pragma once

#include "platform/object/Object.h"

#include <QWidget>

namespace vela {

class HYLayerSettingViewController;
class HYVideoLayer;
class HYVideoLayerSetting;

inline const QString HYLayerSettingPasteboardType = QStringLiteral("com.nemba.marbeck.settingDragInternal");

// The variants of a layer, one line each. A click selects one, a drag gives it another place.
class HYLayerSettingContainerView : public QWidget {
public:
    using Row = Ref<HYLayerSettingViewController>;

    // `wantsSelection` selects the layer.
    HYLayerSettingContainerView(const Ref<HYVideoLayer>& layer, std::function<void()> wantsSelection, QWidget* parent);

    // Follows the layer's list. Lines stay as long as their variants do.
    void adjustToNewSettingSituation();
    Row viewControllerForSetting(const Ref<HYVideoLayerSetting>& setting) const;

    // Around the drag of one of its lines; only meanwhile does it take drops.
    void beginDrag(const Row& row);
    void endDrag();

protected:
    void resizeEvent(QResizeEvent*) override { adjustSubviewFrames(); }
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent*) override { highlightGapForDrag(-1); }
    void dropEvent(QDropEvent* event) override;

private:
    Row viewControllerAtPoint(const QPoint& point) const;
    int gapIndexForPoint(const QPoint& point) const;
    void highlightGapForDrag(int gap);
    void adjustSubviewFrames();
    void select(const Ref<HYVideoLayerSetting>& setting);

    const Weak<HYVideoLayer> layer_;
    const std::function<void()> wantsSelection_;
    QList<Row> rows_;
    Row draggingItem_;
    int gapToHighlightForDrag_ = -1;
    std::optional<QPointF> lastMouseDownPoint_; // until a drag has begun from it
};

} // namespace vela
