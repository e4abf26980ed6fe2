// Stores the show of the web remote's trial at VELA_SHOW. It has variants, which remote control can't make.
#include "app/core/document/tests/DocumentTest.h"

using namespace vela;
using namespace vela::testing;

TEST_F(DocumentTest, StoresTheShow) {
    const auto show = blank();
    show->showController->showSettings->width = 960;
    show->showController->showSettings->height = 540;
    const auto layer = addLayer(*show, "lowerthirds");
    layer->editSetting()->setName("Ines Varga");
    for (const char* name : {"Tomas Okafor", "Coming up"}) layer->addSetting()->setName(name);
    ASSERT_TRUE(storeShow(show, QUrl::fromLocalFile(qEnvironmentVariable("VELA_SHOW")), HYDocument::SaveAs));
}
