// What the graph of a composition costs beside its drawing: 100 patches, all with a new value in every frame.
#include "Ratios.h"
#include "platform/composition/CompositionRenderer.h"
#include "platform/graphics/Canvas.h"

#include <QGuiApplication>
#include <cstring>

using namespace vela;

namespace {

constexpr QSize frameSize(1920, 1080);
constexpr int boxCount = 10, patchCount = 100;

QVariantMap connection(const QString& from, const QString& fromPort, const QString& to, const QString& toPort) {
    return {{"sourceNode", from}, {"sourcePort", fromPort}, {"destinationNode", to}, {"destinationPort", toPort}};
}

// Each box is moved by a chain of an interpolation, formulas and a follower.
CompositionRef boxes() {
    QVariantList nodes;
    QVariantMap connections;
    const auto add = [&](const QString& className, const QString& key, const QVariantMap& state = {}) {
        nodes.append(QVariantMap{{"class", className}, {"key", key}, {"state", state}});
    };
    const auto connect = [&](const QVariantMap& connection) {
        connections.insert(QString::number(connections.size()), connection);
    };
    for (int box = 0; box < boxCount; ++box) {
        const QString name = QString::number(box), mover = "mover" + name;
        add("QCInterpolation", mover,
            {{"customInputPortStates", QVariantMap{{"inputDuration", 1000}, {"inputValue2", 9000}}}});
        QString last = mover, port = "outputValue";
        for (int link = 0; link < patchCount / boxCount - 3; ++link) {
            const QString key = name + '.' + QString::number(link);
            add("Expression", key, {{"expression", "x * 0.9 + sin(x) - (x > 500 ? 1 : 2)"}});
            connect(connection(last, port, key, "x"));
            last = key;
            port = "result";
        }
        add("Smooth", "smooth" + name);
        connect(connection(last, port, "smooth" + name, "value"));
        add("Rectangle", "box" + name,
            {{"customInputPortStates", QVariantMap{{"width", 300}, {"height", 60}, {"y", 100 * box - 450}}}});
        connect(connection("smooth" + name, "value", "box" + name, "x"));
    }
    if (nodes.size() != patchCount) std::abort();
    return Composition::fromDictionary(
        {{"rootPatch", QVariantMap{{"state", QVariantMap{{"nodes", nodes}, {"connections", connections}}}}}});
}

} // namespace

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    CompositionRenderer renderer(boxes());
    Canvas canvas(frameSize);
    double time = 0;
    std::vector<char> from(size_t(frameSize.width()) * frameSize.height() * 4, 1), to(from.size());
    constexpr int repetitions = 20;

    Ratios ratios;
    const int graph = ratios.add("20 times 100 patches, and recording 10 boxes", [&] {
        for (int i = 0; i < repetitions; ++i) {
            renderer.render(canvas, time += 0.02);
            canvas.clear();
        }
    });
    const int recording = ratios.add("20 times recording 10 boxes alone", [&] {
        for (int i = 0; i < repetitions; ++i) {
            canvas.save();
            for (int box = 0; box < boxCount; ++box)
                canvas.fill(QRectF(100 + i, 100 * box, 300, 60), QBrush(Qt::white));
            canvas.restore();
            canvas.clear();
        }
    });
    const int copy = ratios.add("20 times copying a frame", [&] {
        for (int i = 0; i < repetitions; ++i) std::memcpy(to.data(), from.data(), from.size());
    });
    ratios.run(200);
    const double beside = (ratios.median(graph) - ratios.median(recording)) / repetitions;
    std::printf("the graph beside its drawing: %.3f ms, at most 0.1 ms: %s\n", beside,
                beside <= 0.1 ? "holds" : "MISSED");
    // For machines that are slower altogether.
    const bool holds = ratios.atMost(graph, copy, 0.4);
    return holds && beside <= 0.1 ? 0 : 1;
}
