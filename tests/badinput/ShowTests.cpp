// Shows and templates from elsewhere.
#include "Spoiler.h"
#include "app/remote/tests/RemoteTest.h"
#include "app/window/templates/HYDocumentTemplateManager.h"
#include "app/window/templates/HYDocumentTemplateViewModel.h"

namespace vela::testing {
namespace {

struct BadShows : RemoteTest {
    void SetUp() override {
        RemoteTest::SetUp();
        Alert::setAnswerer([](Alert&) { return Alert::FirstButton; });
    }
    // With every layer, source and output that can be made, stored at `path`.
    QVariantMap everything() {
        fillNewsShow(show);
        for (const char* type : {"layer", "source", "outputdestination"}) {
            const QString name = type == QByteArray("outputdestination") ? "output-destination" : type;
            for (const QVariant& kind : get("/api/v1/" + QString(type) + "types")["data"].toList())
                ask("POST", D + "/" + name + "s",
                    *writeJson(QVariantMap{
                        {type == QByteArray("layer") ? "layerType" : name + "-type", kind.toMap()["id"].toString()}}));
        }
        ask("POST", D + "/layer-sets", "{}");
        endTurn();
        EXPECT_TRUE(storeShow(show, url, HYDocument::SaveAs));
        show->close();
        const QVariantMap document = stored(path);
        EXPECT_GT(document["layers"].toList().size(), 5);
        EXPECT_GT(document["sources"].toList().size(), 5);
        EXPECT_GT(at(document, "documentState/outputDestinations").toList().size(), 3);
        return document;
    }
};

TEST_F(BadShows, OpenAndSaveOrAreRefused) {
    const QVariantMap good = everything();
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        ASSERT_TRUE(writePropertyListFile(path + "/Document.plist", spoiler.dictionary(good)));
        if (const Ref<HYDocument> opened = open(path)) {
            spinUntil([&] { return opened->programRenderingEngine->latestFrame() != nullptr; }, 2000);
            EXPECT_TRUE(storeShow(opened, url, HYDocument::Save));
            opened->close();
        }
        endTurn();
    });
}

TEST_F(BadShows, TemplatesAreListedOrLeftOut) {
    const QString own = HYDocumentTemplateManager::userTemplateURL().toLocalFile() + "/Own.hytemplate";
    QVariantMap good = everything();
    good["templateMetadata"] = QVariantMap{{"description", "News"}, {"browserSortorder", 3}, {"requirement", "Twitch"}};
    ASSERT_TRUE(QDir().mkpath(own));
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        QVariantMap spoilt = good;
        for (const char* key : {"templateMetadata", "documentState"}) spoilt[key] = spoiler.tree(good[key]);
        ASSERT_TRUE(writePropertyListFile(own + "/Document.plist", spoilt));
        HYDocumentTemplateViewModel().updateTemplates();
    });
    QDir(own).removeRecursively();
}

} // namespace
} // namespace vela::testing
