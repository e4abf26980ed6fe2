// What a program frame costs: four full-frame layers, each the composition that shows one source, against a bare loop
// of painters that knows nothing of layers.
#include "FourLayers.h"
#include "Ratios.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"
#include "platform/data/Bundle.h"
#include "platform/graphics/Canvas.h"

#include <QGuiApplication>

using namespace vela;

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    const QString path = Bundle::main().resource("SingleVideo", "qtz", "Compositions");
    const auto single =
        HYCompositionTemplate::withCompositionURL<HYProtocolCompositionTemplate>(QUrl::fromLocalFile(path));
    if (!single || !single->composition()) return 2;
    const QString source = HYProtocolInputVideoSourcePrefix + "AImage";
    std::vector<Ref<HYProtocolRenderer>> renderers;
    for (int i = 0; i < layerCount; ++i) {
        renderers.push_back(make<HYProtocolRenderer>(single));
        renderers.back()->setValue(true, HYProtocolInputOnAir);
    }

    const std::vector<Layers> sets = layerSets();
    int frame = 0;
    const auto next = [&]() -> const Layers& { return sets[size_t(++frame % setCount)]; };
    BareLoop bare;
    Ratios ratios;
    const int layers = ratios.add("four layers, as compositions", [&] {
        const Layers& pictures = next();
        Canvas canvas(frameSize);
        for (int i = 0; i < layerCount; ++i) {
            renderers[i]->setValue(QVariant::fromValue(pictures[i]), source);
            renderers[i]->renderAtTime(canvas, frame); // a second each, so that they are soon all there
        }
        canvas.finish();
    });
    const int loop = ratios.add("a painter for each of eight threads", [&] { bare.draw(next()); });
    ratios.run(300);
    return ratios.atMost(layers, loop, 1.5) ? 0 : 1;
}
