// A show of 100 layers with 10 variants and 200 sources, opened and saved against one a tenth its size; and whether the
// program misses a frame while the large one is saved.
#include "../app/core/document/tests/Shows.h"
#include "LateFrames.h"
#include "Ratios.h"
#include "app/core/engines/HYProgramRenderingEngine.h"

#include <QCoreApplication>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

Ref<HYDocument> storedShow(int layers, const QString& path) {
    const auto show = make<HYDocument>();
    fillNewsShow(show);
    QList<Ref<HYSource>> pictures;
    for (int i = 0; i < 2 * layers; ++i)
        pictures.append(addPicture(show, QString::number(i), {64, 36}, QColor::fromHsv(i, 255, 255)));
    for (int i = 0; i < layers; ++i) {
        const auto layer = addLayer(*show, i % 2 ? "lowerthirds" : "singlevideo");
        if (i % 2 == 0) layer->editSetting()->setSource(pictures[i], "hyIn_VideoSourceAImage");
        while (layer->settings().size() < 10) layer->addSetting();
    }
    EXPECT_TRUE(storeShow(show, QUrl::fromLocalFile(path), HYDocument::SaveAs));
    return show;
}

void save(const Ref<HYDocument>& show) {
    EXPECT_TRUE(storeShow(show, show->fileURL(), HYDocument::Save));
}

void openAndClose(const HYDocument& show) {
    HYDocument::withContentsOfURL(show.fileURL()).value()->cleanup();
    QCoreApplication::processEvents();
}

TEST(Documents, ALargeShowIsOpenedAndSavedInTimeAndHoldsUpNoFrame) {
    const QTemporaryDir folder;
    const auto small = storedShow(10, folder.filePath("Small.hyshow"));
    const auto large = storedShow(100, folder.filePath("Large.hyshow"));

    Ratios opening, saving;
    const int openSmall = opening.add("open a tenth", [&] { openAndClose(*small); });
    const int openLarge = opening.add("open", [&] { openAndClose(*large); });
    opening.run(5);
    const int saveSmall = saving.add("save a tenth", [&] { save(small); });
    const int saveLarge = saving.add("save", [&] { save(large); });
    saving.run(5);
    EXPECT_TRUE(opening.atMost(openLarge, openSmall, 12));
    EXPECT_TRUE(saving.atMost(saveLarge, saveSmall, 12));

    large->activate();
    while (large->programRenderingEngine->totalFrameCount() < 60)
        QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    const auto frames = std::make_shared<LateFrames>();
    large->programRenderingEngine->addProgramRenderingDelegate(frames);
    while (frames->all < 60) save(large);
    std::printf("late frames while saving: %d of %d\n", frames->late.load(), frames->all.load());
    EXPECT_EQ(frames->late, 0);
    small->cleanup();
    large->cleanup();
}

} // namespace
