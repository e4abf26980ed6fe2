#include "platform/graphics/LayerTree.h"

#include <algorithm>

namespace vela {

LayerLook LayerTree::look() const {
    std::lock_guard lock(mutex_);
    return look_;
}

void LayerTree::setFrame(const QRectF& frame) {
    std::lock_guard lock(mutex_);
    look_.frame = frame;
}

void LayerTree::addSublayer(const std::shared_ptr<LayerTree>& layer) {
    if (!layer || layer.get() == this) return;
    std::lock_guard lock(mutex_);
    std::erase(sublayers_, layer);
    sublayers_.push_back(layer);
}

std::vector<std::shared_ptr<LayerTree>> LayerTree::sublayers() const {
    std::lock_guard lock(mutex_);
    return sublayers_;
}

void LayerTree::draw(Canvas& canvas) const {
    LayerLook look = this->look();
    if (look.isHidden || look.opacity <= 0) return;
    QRectF bounds({}, look.frame.size());
    canvas.beginGroup(
        {.opacity = look.opacity, .transform = QTransform::fromTranslate(look.frame.x(), look.frame.y())});
    if (look.cornerRadius > 0) {
        QPainterPath shape;
        shape.addRoundedRect(bounds, look.cornerRadius, look.cornerRadius);
        canvas.clip(shape);
    }
    if (look.background.alpha() > 0) canvas.fill(bounds, look.background);
    if (look.contents) canvas.drawImage(look.contents, bounds);
    for (auto& layer : sublayers()) layer->draw(canvas);
    canvas.endGroup();
}

} // namespace vela
