// What a layer's values cost in a frame: 30 inputs set and a small composition drawn, through the renderer that all
// threads may use, and on the bare instance.
#include "Ratios.h"
#include "app/core/rendering/compositions/HYQCPatchProxy.h"
#include "app/core/rendering/compositions/HYRenderer.h"
#include "platform/composition/CompositionRenderer.h"
#include "platform/graphics/Canvas.h"

#include <QGuiApplication>

using namespace vela;

namespace {

constexpr int boxCount = 5, inputsPerBox = 6; // 30 inputs
constexpr int framesPerRun = 20;

CompositionRef boxes() {
    QVariantList nodes, inputs, outputs;
    const auto published = [](const QString& node, const QString& port) {
        return QVariantMap{{"node", node}, {"port", port}, {"key", port + node}};
    };
    for (int i = 0; i < boxCount; ++i) {
        const QString node = QString::number(i), follower = node + "s";
        nodes.append(QVariantMap{{"class", "Rectangle"}, {"key", node}});
        nodes.append(QVariantMap{{"class", "Smooth"}, {"key", follower}});
        for (const char* port : {"x", "y", "width", "height", "radius"}) inputs.append(published(node, port));
        inputs.append(published(follower, "duration"));
        outputs.append(published(follower, "value"));
    }
    return Composition::fromDictionary(
        {{"rootPatch", QVariantMap{{"state", QVariantMap{{"nodes", nodes},
                                                         {"publishedInputPorts", inputs},
                                                         {"publishedOutputPorts", outputs}}}}}});
}

} // namespace

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    const CompositionRef composition = boxes();
    const QStringList& keys = composition->inputKeys();
    if (keys.size() != boxCount * inputsPerBox) return 2;
    Canvas canvas(QSize(1920, 1080));
    double time = 0, value = 0;

    CompositionRenderer bare(composition);
    const auto renderer = make<HYRenderer>(composition);
    renderer->renderAtTime(canvas, 0);
    std::vector<Token> editors; // an open editor watches every input
    for (const QString& key : keys) editors.push_back(renderer->patchProxy->observe(key, New, [](const Change&) {}));

    Ratios ratios;
    const auto frames = [&](auto&& set, auto&& render) {
        return [&, set, render] {
            for (int frame = 0; frame < framesPerRun; ++frame) {
                value += 1;
                for (const QString& key : keys) set(key);
                render(time += 1 / 60.0);
                canvas.clear();
            }
        };
    };
    const int shared =
        ratios.add("20 frames through the renderer", frames([&](const QString& key) { renderer->setValue(value, key); },
                                                            [&](double now) { renderer->renderAtTime(canvas, now); }));
    const int direct =
        ratios.add("20 frames on the bare instance", frames([&](const QString& key) { bare.setValue(value, key); },
                                                            [&](double now) { bare.render(canvas, now); }));
    ratios.run(300);
    const double part = ratios.median(shared) / framesPerRun / (1000 / 60.0);
    std::printf("of a frame at 60 a second: %.2f %%, at most 1 %%: %s\n", part * 100,
                part <= 0.01 ? "holds" : "MISSED");
    return ratios.atMost(shared, direct, 3) && part <= 0.01 ? 0 : 1;
}
