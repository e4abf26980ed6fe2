#pragma once

#include "platform/graphics/Canvas.h"

#include <memory>
#include <mutex>
#include <vector>

namespace vela {

struct LayerLook {
    QRectF frame; // in the layer below
    QColor background = Qt::transparent;
    Image contents = {};     // stretched over the frame
    double opacity = 1;      // of the layer with all on top of it
    double cornerRadius = 0; // more than 0 cuts all of that to the round shape
    bool isHidden = false;
    bool operator==(const LayerLook&) const = default;
};

// A picture with pictures on top of it, each in the coordinates of the one below. For devices and views that give their
// picture in pieces. May be changed on any thread; a change shows in the next picture drawn. Only tests call this.
class LayerTree {
public:
    explicit LayerTree(LayerLook look = {}) : look_(std::move(look)) {}

    LayerLook look() const;
    void setFrame(const QRectF& frame);

    // On top of the others. A layer may lie in several trees, but not in itself.
    void addSublayer(const std::shared_ptr<LayerTree>& layer);
    std::vector<std::shared_ptr<LayerTree>> sublayers() const;

    void draw(Canvas& canvas) const;

private:
    mutable std::mutex mutex_;
    LayerLook look_;
    std::vector<std::shared_ptr<LayerTree>> sublayers_;
};

} // namespace vela
