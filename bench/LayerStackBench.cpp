// Selecting and adding a layer, up to the painted column: with 100 layers and 200 sources against 10 and 20.
#include "../app/core/document/tests/Shows.h"
#include "Ratios.h"
#include "app/window/layerstack/HYLayerColumnSplitViewController.h"

#include <QCoreApplication>
#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

struct OpenShow {
    explicit OpenShow(int layers) {
        for (int i = 0; i < 2 * layers; ++i) {
            const auto picture = addPicture(show, QString::number(i), {64, 36}, QColor::fromHsv(i, 255, 255));
            if (i % 2) addLayer(*show, "singlevideo")->editSetting()->setSource(picture, "hyIn_VideoSourceAImage");
        }
        column->view()->resize(337, 720);
        column->view()->show();
    }
    ~OpenShow() { show->cleanup(); }

    void select() {
        ListController& layers = *show->layers->layersController;
        layers.setSelectionIndex((layers.selectionIndex() + 3) % 8);
        paint();
    }
    void add() {
        addLayer(*show, "lowerthirds");
        paint();
    }
    void remove() {
        show->layers->removeLayers({0});
        paint();
    }
    static void paint() {
        for (int turn = 0; turn < 2; ++turn) QCoreApplication::processEvents();
    }

    const Ref<HYDocument> show = make<HYDocument>();
    const Ref<HYLayerColumnSplitViewController> column = make<HYLayerColumnSplitViewController>(show);
};

TEST(LayerStack, TakesNoLongerWithManyLayers) {
    OpenShow small(10), large(100);

    Ratios selecting, adding;
    const int selectSmall = selecting.add("select one of 10", [&] { small.select(); });
    const int selectLarge = selecting.add("select one of 100", [&] { large.select(); });
    selecting.run(41);
    const int addSmall = adding.add(
        "add to 10", [&] { small.add(); }, [&] { small.remove(); });
    const int addLarge = adding.add(
        "add to 100", [&] { large.add(); }, [&] { large.remove(); });
    adding.run(41);
    EXPECT_TRUE(selecting.atMost(selectLarge, selectSmall, 2));
    EXPECT_TRUE(adding.atMost(addLarge, addSmall, 2));
}

} // namespace
