#pragma once

#include "app/core/rendering/HYSharedTextureHelper.h"
#include "platform/graphics/LayerTree.h"
#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYCALayerRenderer;

class HYCALayerRendererDelegate {
public:
    virtual ~HYCALayerRendererDelegate() = default;
    // On the renderer's own queue, once for each picture.
    virtual void layerRendererDidOutputPixelBuffer(HYCALayerRenderer& renderer, const PixelBufferRef& pixelBuffer) = 0;
};

// Draws a living layer tree about 30 times a second, for devices that show their picture only as layers. Safe from any
// thread: all work is done in order on a queue of its own. Only tests call this.
class HYCALayerRenderer : public Object {
public:
    explicit HYCALayerRenderer(std::shared_ptr<LayerTree> layer) : layerToRender_(std::move(layer)) {}

    // The first picture comes half a second later, in the size of the layer.
    void startUpdating();
    // No picture is begun after this, and the layer is let go: set it again before another start.
    void stopUpdating();
    // The size of the pictures, to which the layer is stretched. A size that is not positive is ignored.
    void resize(const QSizeF& size);

    QSizeF videoSize() const;
    void setLayerToRender(std::shared_ptr<LayerTree> layer);
    void setDelegate(const std::weak_ptr<HYCALayerRendererDelegate>& delegate);

protected:
    void setup() override;

private:
    void start();
    void renderOutput();

    Queue queue_;
    Timer timer_; // on the queue, like the helper
    HYSharedTextureHelper textureHelper_;
    mutable std::mutex mutex_; // for the rest
    std::shared_ptr<LayerTree> layerToRender_;
    std::weak_ptr<HYCALayerRendererDelegate> delegate_;
    QSizeF videoSize_;
};

} // namespace vela
