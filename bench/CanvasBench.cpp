// How fast the canvas draws a frame: against a bare loop of painters, against GStreamer's compositor, and the cost of
// turned pictures and text beside plain ones.
#include "Ratios.h"
#include "graphics/Canvas.h"

#include <QGuiApplication>
#include <QPainter>
#include <array>
#include <barrier>
#include <cmath>
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>
#include <thread>

using namespace vela;

namespace {

constexpr QSize frameSize(1920, 1080);
constexpr int layerCount = 4, setCount = 6, threadCount = 8;
using Layers = std::array<PixelBufferRef, layerCount>;

// A camera, and three pictures above it that let it through in places.
PixelBufferRef layer(int seed, bool isOpaque) {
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

class Compositor {
public:
    Compositor() {
        std::string caps = " caps=video/x-raw,format=BGRA,width=1920,height=1080,framerate=60/1 format=time ! mix. ";
        std::string line =
            "compositor name=mix background=black ! video/x-raw,format=BGRA ! appsink name=out sync=false ";
        for (int i = 0; i < layerCount; ++i) line += "appsrc name=in" + std::to_string(i) + caps;
        pipeline_ = gst_parse_launch(line.c_str(), nullptr);
        out_ = GST_APP_SINK(gst_bin_get_by_name(GST_BIN(pipeline_), "out"));
        for (int i = 0; i < layerCount; ++i) {
            in_[i] = GST_APP_SRC(gst_bin_get_by_name(GST_BIN(pipeline_), ("in" + std::to_string(i)).c_str()));
        }
        gst_element_set_state(pipeline_, GST_STATE_PLAYING);
    }
    ~Compositor() { gst_element_set_state(pipeline_, GST_STATE_NULL); }

    void draw(const Layers& layers) {
        for (int i = 0; i < layerCount; ++i) {
            size_t size = size_t(layers[i]->bytesPerRow()) * frameSize.height();
            GstBuffer* buffer = gst_buffer_new_wrapped_full(
                GST_MEMORY_FLAG_READONLY, const_cast<uint8_t*>(layers[i]->bytes()), size, 0, size, nullptr, nullptr);
            GST_BUFFER_PTS(buffer) = gst_util_uint64_scale(frame_, GST_SECOND, 60);
            GST_BUFFER_DURATION(buffer) = gst_util_uint64_scale(frame_ + 1, GST_SECOND, 60) - GST_BUFFER_PTS(buffer);
            gst_app_src_push_buffer(in_[i], buffer);
        }
        ++frame_;
        gst_sample_unref(gst_app_sink_pull_sample(out_));
    }

private:
    GstElement* pipeline_;
    GstAppSink* out_;
    GstAppSrc* in_[layerCount];
    uint64_t frame_ = 0;
};

} // namespace

int main(int count, char** arguments) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication application(count, arguments);
    gst_init(&count, &arguments);
    std::vector<Layers> sets(setCount);
    for (int i = 0; i < setCount; ++i) {
        for (int k = 0; k < layerCount; ++k) sets[i][k] = layer(i * layerCount + k, k == 0);
    }
    int frame = 0;
    auto next = [&]() -> const Layers& { return sets[size_t(++frame % setCount)]; };
    Image logo(Image(layer(3, false)).cropped({0, 0, 200, 200}).pixels());

    BareLoop bare;
    Compositor compositor;
    Ratios ratios;
    int plain = ratios.add("four plain layers", [&] {
        Canvas canvas(frameSize);
        for (auto& layer : next()) canvas.drawImage(layer);
        canvas.finish();
    });
    int loop = ratios.add("a painter for each of eight threads", [&] { bare.draw(next()); });
    int gstreamer = ratios.add("GStreamer's compositor", [&] { compositor.draw(next()); });
    int show = ratios.add("two of them turned, lower third, logo", [&] {
        auto& layers = next();
        Canvas canvas(frameSize);
        canvas.drawImage(layers[0]);
        canvas.drawImage(layers[1]);
        for (int i : {2, 3}) {
            canvas.save();
            canvas.concat(
                QTransform().translate(960, 540).rotate(i * 5 + frame % 10).scale(0.8, 0.8).translate(-960, -540));
            canvas.drawImage(layers[size_t(i)]);
            canvas.restore();
        }
        QPainterPath plate;
        plate.addRoundedRect(120, 820, 900, 150, 24, 24);
        canvas.fill(plate, QColor(20, 30, 80, 220));
        canvas.drawText({.string = "Anna Example", .size = 64, .weight = 700}, {160, 830, 800, 80});
        canvas.drawText({.string = "Reporter", .size = 36, .shadowColor = Qt::black}, {160, 905, 800, 50});
        canvas.drawImage(logo, QRectF(1660, 60, 200, 200), {.opacity = 0.9});
        canvas.finish();
    });
    ratios.run(200);
    bool holds = ratios.atMost(plain, loop, 1.3);
    holds &= ratios.atMost(plain, gstreamer, 0.25);
    holds &= ratios.atMost(show, plain, 6);
    return holds ? 0 : 1;
}
