#include "app/launch/QuartzComposerPlugIns.h"

#include "platform/composition/CompositionRenderer.h"
#include "platform/composition/PlugInHost.h"
#include "platform/data/Files.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;

static QVariantMap node(const char* plugIn) {
    return {{"class", "QCPlugInPatch"}, {"identifier", plugIn}, {"key", plugIn}};
}

TEST(QuartzComposerPlugIns, ADamagedOneStopsNeitherTheLaunchNorTheOthers) {
    const QTemporaryDir folder;
    const Bundle application(folder.path(), {});
    EXPECT_FALSE(loadQCPlugInsFromBundle(application)) << "there are none";

    ASSERT_TRUE(copyItem(Bundle::main().plugInsPath(), application.plugInsPath()));
    const QString damaged = application.plugInsPath() + "/QCNMTimeLine.plugin/QCNMTimeLine.so";
    ASSERT_TRUE(QFile::resize(damaged, QFileInfo(damaged).size() / 2));
    QDir(application.plugInsPath()).mkdir("Empty.plugin");
    const int sound = int(QDir(application.plugInsPath()).entryList({"*.plugin"}).size()) - 2;

    ::testing::internal::CaptureStderr();
    EXPECT_FALSE(loadQCPlugInsFromBundle(application));
    const std::string log = ::testing::internal::GetCapturedStderr();
    EXPECT_NE(log.find("QCNMTimeLine.plugin can't be loaded: its library is damaged"), std::string::npos) << log;
    EXPECT_NE(log.find("Empty.plugin can't be loaded"), std::string::npos);
    EXPECT_EQ(int(PlugInHost::shared().bundles().size()), sound);

    // A composition that uses both lacks one patch and has the other.
    ::testing::internal::CaptureStderr();
    const auto composition = Composition::fromDictionary(
        {{"rootPatch",
          QVariantMap{
              {"state",
               QVariantMap{{"nodes", QVariantList{node("QCNMTimeLinePlugIn"), node("QCNMInterpolationPlugIn")}},
                           {"publishedOutputPorts", QVariantList{QVariantMap{{"node", "QCNMInterpolationPlugIn"},
                                                                             {"port", "outputValue"},
                                                                             {"key", "value"}}}}}}}}});
    CompositionRenderer renderer(composition);
    EXPECT_TRUE(renderer.renderImage({16, 9}, 0.5));
    EXPECT_EQ(renderer.valueForOutputKey("value"), 0.5);
    EXPECT_NE(::testing::internal::GetCapturedStderr().find("\"QCNMTimeLinePlugIn\" is unknown"), std::string::npos);
}

TEST(QuartzComposerPlugIns, OlderCopiesElsewhereAreFoundOnce) {
    const auto bundle = [](const char* path, const char* version, const QStringList& classes) {
        return Bundle(path, {{"CFBundleVersion", version}, {"QCPlugInClasses", classes}});
    };
    const std::vector<Bundle> loaded{
        bundle("/app/PlugIns/A.plugin", "2.0", {"A"}),  bundle("/app/PlugIns/B.plugin", "2.0", {"B"}),
        bundle("/app-1/Old.plugin", "1.9", {"A", "B"}), bundle("/else/Same.plugin", "2.0", {"A"}),
        bundle("/else/New.plugin", "2.1", {"B"}),       bundle("/else/Other.plugin", "1.0", {"C"})};
    const auto outdated = outdatedQCPlugIns(loaded, "/app");
    ASSERT_EQ(outdated.size(), 1u);
    EXPECT_EQ(outdated[0].path(), "/app-1/Old.plugin");
}
