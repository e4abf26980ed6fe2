#include "app/core/rendering/HYCALayerRenderer.h"

#include <utility>

namespace vela {

namespace {
constexpr Seconds firstPicture{0.5}, interval{0.033333333}, leeway{0.01};
}

void HYCALayerRenderer::setup() {
    queue_ = Queue(instanceName("updateQueue"));
}

void HYCALayerRenderer::startUpdating() {
    queue_.async([self = refOf(this)] { self->start(); });
}

void HYCALayerRenderer::start() {
    std::shared_ptr<LayerTree> layer;
    {
        std::lock_guard lock(mutex_);
        layer = layerToRender_;
    }
    if (!layer) return;
    resize(layer->look().frame.size());
    timer_ = Timer(
        queue_, interval,
        [self = weakOf(this)] {
            if (auto renderer = self.lock()) renderer->renderOutput();
        },
        firstPicture, leeway);
}

void HYCALayerRenderer::stopUpdating() {
    queue_.async([self = refOf(this)] {
        self->timer_ = {};
        self->textureHelper_.setup({});
        self->setLayerToRender(nullptr);
    });
}

void HYCALayerRenderer::resize(const QSizeF& size) {
    if (!(size.width() > 0) || !(size.height() > 0)) return;
    queue_.async([self = refOf(this), size] {
        std::lock_guard lock(self->mutex_);
        self->videoSize_ = size;
        if (self->layerToRender_) self->layerToRender_->setFrame({{}, size});
        self->textureHelper_.setup({int(size.width()), int(size.height())});
    });
}

void HYCALayerRenderer::renderOutput() {
    std::shared_ptr<LayerTree> layer;
    std::shared_ptr<HYCALayerRendererDelegate> delegate;
    {
        std::lock_guard lock(mutex_);
        layer = layerToRender_;
        delegate = delegate_.lock();
    }
    if (!layer) return;
    layer->draw(textureHelper_.beginPicture());
    PixelBufferRef picture = textureHelper_.finishPicture();
    if (picture && delegate) delegate->layerRendererDidOutputPixelBuffer(*this, picture);
}

QSizeF HYCALayerRenderer::videoSize() const {
    std::lock_guard lock(mutex_);
    return videoSize_;
}

void HYCALayerRenderer::setLayerToRender(std::shared_ptr<LayerTree> layer) {
    std::lock_guard lock(mutex_);
    std::swap(layerToRender_, layer);
}

void HYCALayerRenderer::setDelegate(const std::weak_ptr<HYCALayerRendererDelegate>& delegate) {
    std::lock_guard lock(mutex_);
    delegate_ = delegate;
}

} // namespace vela
