#include "composition/CompositionRenderer.h"
#include "composition/PlugInHost.h"
#include "data/PropertyList.h"

#include <gtest/gtest.h>

using namespace vela;

namespace {

// Runs one patch of a plug-in once and answers an output.
QVariant run(const QString& plugIn, const QVariantMap& inputs, const QString& output,
             const QVariantMap& settings = {}) {
    EXPECT_TRUE(PlugInHost::shared().load(Bundle::main().plugInsPath() + '/' + plugIn + ".plugin"));
    QVariantMap ports;
    for (auto input = inputs.begin(); input != inputs.end(); ++input)
        ports[input.key()] = QVariantMap{{"value", input.value()}};
    const QVariantMap patch{{"class", "QCPlugInPatch"},
                            {"identifier", plugIn + "PlugIn"},
                            {"key", "patch"},
                            {"state", QVariantMap{{"customInputPortStates", ports}, {"plugInState", settings}}}};
    const QVariantMap state{
        {"nodes", QVariantList{patch}},
        {"publishedOutputPorts", QVariantList{QVariantMap{{"node", "patch"}, {"port", output}, {"key", "value"}}}}};
    const auto data = writePropertyList(QVariantMap{{"rootPatch", QVariantMap{{"class", "Macro"}, {"state", state}}}});
    CompositionRenderer renderer(Composition::fromData(*data));
    renderer.renderImage({16, 9}, 0);
    return renderer.valueForOutputKey("value");
}

} // namespace

TEST(PlugIns, MapPointsAndPlacesBelongTogether) {
    EXPECT_NEAR(run("QCNMLocationToMap", {}, "outputMapX").toDouble(), 142'792'750, 1);
    const double y = run("QCNMLocationToMap", {{"inputLatitude", -33.8688}}, "outputMapY").toDouble();
    EXPECT_NEAR(run("QCNMMapToLocation", {{"inputMapY", y}}, "outputLatitude").toDouble(), -33.8688, 1e-9);
}

TEST(PlugIns, AQrCodeIsReadableByItsSizeAndCorners) {
    const auto code = run("QCNMQRCode", {{"inputContent", "velaCast"}, {"inputCorrectionLevel", 7}}, "outputImage");
    const QImage picture = PixelBuffer::image(code.value<Image>().pixels());
    ASSERT_EQ(picture.size(), QSize(33, 33)); // 25 squares with its border
    EXPECT_EQ(picture.pixel(0, 0), 0xffffffff);
    EXPECT_EQ(picture.pixel(4, 4), 0xff000000); // the corner of a finder
    EXPECT_FALSE(run("QCNMQRCode", {{"inputContent", "Grüße"}}, "outputImage").isValid());
}

TEST(PlugIns, AMemberIsSetInACopyAtAnyDepth) {
    const QVariantMap structure{{"a", QVariantMap{{"b", 1}, {"c", 2}}}};
    const auto set = [&](const QString& path, const QVariant& value, int valueClass = 3) {
        const QVariant result = run("QCStructureMemberSetter",
                                    {{"inputStructure", structure}, {"inputKeypath", path}, {"inputValue", value}},
                                    "outputStructure", {{"valueClass", valueClass}});
        return Structure(result.toMap());
    };
    EXPECT_EQ(set("a.b", 5).value("a.b").toDouble(), 5);
    EXPECT_EQ(set("a.b", 5).value("a.c").toInt(), 2);
    EXPECT_EQ(set("x.y", "new", 4).value("x.y").toString(), "new");
    EXPECT_EQ(set("", 5).variant().toMap(), structure);
}
