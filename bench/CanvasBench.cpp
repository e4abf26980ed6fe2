// How fast the canvas draws a frame: against a bare loop of painters, against GStreamer's compositor, and the cost of
// turned pictures and text beside plain ones.
#include "FourLayers.h"
#include "Ratios.h"
#include "platform/graphics/Canvas.h"

#include <QGuiApplication>
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>

using namespace vela;

namespace {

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
    const std::vector<Layers> sets = layerSets();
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
