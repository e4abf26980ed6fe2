#include "app/core/rendering/HYCALayerRenderer.h"
#include "platform/testing/Testing.h"

#include <cmath>
#include <gtest/gtest.h>

using namespace vela;
using vela::testing::spinUntil;

namespace {

struct Receiver : HYCALayerRendererDelegate {
    void layerRendererDidOutputPixelBuffer(HYCALayerRenderer&, const PixelBufferRef& pixelBuffer) override {
        std::lock_guard lock(mutex);
        last = pixelBuffer;
        ++count;
    }
    QSize size() {
        std::lock_guard lock(mutex);
        return last ? last->size() : QSize();
    }
    std::mutex mutex;
    PixelBufferRef last;
    std::atomic<int> count = 0;
};

} // namespace

TEST(HYCALayerRenderer, DeliversPicturesUntilStopped) {
    auto layer = std::make_shared<LayerTree>(LayerLook{.background = Qt::red});
    auto receiver = std::make_shared<Receiver>();
    auto renderer = make<HYCALayerRenderer>(layer);
    renderer->setDelegate(receiver);
    renderer->startUpdating();
    for (QSizeF size : {QSizeF(0, 720), QSizeF(1280, 0), QSizeF(std::nan(""), 5)}) renderer->resize(size);
    EXPECT_FALSE(spinUntil([&] { return receiver->count > 0; }, 800)); // without a size
    renderer->resize({64, 32});
    EXPECT_TRUE(spinUntil([&] { return receiver->count > 3; }));
    EXPECT_EQ(receiver->size(), QSize(64, 32));
    EXPECT_EQ(PixelBuffer::image(receiver->last).pixel(60, 0), qRgb(255, 0, 0));
    renderer->resize({80, 40});
    EXPECT_TRUE(spinUntil([&] { return receiver->size() == QSize(80, 40); }));
    renderer->stopUpdating();
    spinUntil([] { return false; }, 100); // one that had begun may still come
    int count = receiver->count;
    EXPECT_FALSE(spinUntil([&] { return receiver->count > count; }, 200));
    renderer->setLayerToRender(layer);
    renderer->startUpdating();
    EXPECT_TRUE(spinUntil([&] { return receiver->count > count; }));
    renderer->stopUpdating();
}
