// What a frame of the program costs with few layers that are off, and with many. The picture is tiny, so that its
// drawing hides nothing.
#include "Ratios.h"
#include "app/core/engines/tests/Stage.h"

#include <QApplication>

using namespace vela;
using namespace vela::testing;

static void fill(Stage& stage, int layersOff) {
    const QString input = "hyIn_VideoSourceAImage";
    const auto kind = stage.layerTemplate({{input, "image"}, {"hyIn_Shared_score"}, {"text", "string"}}, "#80ff0000");
    for (int i = 0; i < layersOff + 3; ++i) {
        const auto layer = stage.show->layers->insertLayerTemplate(kind, 0);
        layer->editSetting()->setSource(stage.addSource(), input);
        for (int variant = 1; variant < 10; ++variant) layer->addSetting();
        if (i < 3) layer->changeLiveSetting(layer->editSetting());
    }
    QCoreApplication::processEvents();
    for (int frame = 0; frame < 500; ++frame) stage.frame(); // until all are warmed up
}

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    Stage few, many;
    fill(few, 3);
    fill(many, 300);
    Ratios ratios;
    const auto frames = [](Stage& stage) {
        return [&stage] {
            for (int frame = 0; frame < 100; ++frame) stage.frame();
        };
    };
    const int withFew = ratios.add("100 frames, 3 layers off", frames(few));
    const int withMany = ratios.add("100 frames, 300 layers off", frames(many));
    ratios.run(41);
    return ratios.atMost(withMany, withFew, 1.15) ? 0 : 1;
}
