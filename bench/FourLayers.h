// What frames of layers are measured against: the pictures, and the plainest way to draw them.
#pragma once

#include "platform/frames/PixelBuffer.h"

#include <QPainter>
#include <algorithm>
#include <array>
#include <barrier>
#include <cmath>
#include <thread>
#include <vector>

namespace vela {

constexpr QSize frameSize(1920, 1080);
constexpr int layerCount = 4, setCount = 6, threadCount = 8;
using Layers = std::array<PixelBufferRef, layerCount>;

// A camera, and three pictures above it that let it through in places.
inline PixelBufferRef layer(int seed, bool isOpaque) {
    auto buffer = PixelBuffer::create(frameSize);
    for (int y = 0; y < buffer->height(); ++y) {
        auto* row = reinterpret_cast<uint32_t*>(buffer->row(y));
        for (int x = 0; x < buffer->width(); ++x) {
            int alpha =
                isOpaque ? 255
                         : std::clamp(int(128 + 300 * std::sin((x + seed * 50) * 0.01) * std::cos(y * 0.01)), 0, 255);
            row[x] = qPremultiply(qRgba((x + seed) & 255, (y * seed) & 255, (x ^ y) & 255, alpha));
        }
    }
    buffer->attachments.opaque = isOpaque;
    return buffer;
}

// Eight threads that each draw their part of the rows with one painter.
class BareLoop {
public:
    BareLoop() : start_(threadCount + 1), end_(threadCount + 1) {
        for (int i = 0; i < threadCount; ++i) threads_.emplace_back([this, i] { work(i); });
    }
    ~BareLoop() {
        layers_ = nullptr;
        start_.arrive_and_wait();
        for (auto& thread : threads_) thread.join();
    }
    void draw(const Layers& layers) {
        layers_ = &layers;
        target_ = (target_ + 1) % 4;
        start_.arrive_and_wait();
        end_.arrive_and_wait();
    }

private:
    void work(int index) {
        constexpr int rows = frameSize.height() / threadCount;
        while (true) {
            start_.arrive_and_wait();
            if (!layers_) return;
            auto& target = *targets_[target_];
            QImage image(target.row(index * rows), frameSize.width(), rows, target.bytesPerRow(),
                         QImage::Format_ARGB32_Premultiplied);
            QPainter painter(&image);
            painter.setCompositionMode(QPainter::CompositionMode_Source);
            for (auto& layer : *layers_) {
                painter.drawImage(0, 0,
                                  QImage(layer->row(index * rows), frameSize.width(), rows, layer->bytesPerRow(),
                                         QImage::Format_ARGB32_Premultiplied));
                painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
            }
            painter.end();
            end_.arrive_and_wait();
        }
    }

    std::barrier<> start_, end_;
    std::vector<std::thread> threads_;
    const Layers* layers_ = nullptr;
    std::shared_ptr<PixelBuffer> targets_[4] = {PixelBuffer::create(frameSize), PixelBuffer::create(frameSize),
                                                PixelBuffer::create(frameSize), PixelBuffer::create(frameSize)};
    int target_ = 0;
};

// Enough of them that no picture is still in a cache when it comes again.
inline std::vector<Layers> layerSets() {
    std::vector<Layers> sets(setCount);
    for (int i = 0; i < setCount; ++i) {
        for (int k = 0; k < layerCount; ++k) sets[i][k] = layer(i * layerCount + k, k == 0);
    }
    return sets;
}

} // namespace vela
