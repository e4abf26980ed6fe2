#include "Support.h"

using namespace vela;
using namespace vela::testing;

// A red box inside two groups. "moving" leads it from left to right, "still" keeps it in the middle.
static const char nested[] = R"({
    "nodes": [
        {"class": "QCTimeLine", "key": "moving", "state": {"timeLines": {"timeLines": [{"keyFrames": [
            {"kf": {"time": 0, "value": -400}}, {"kf": {"time": 2, "value": 400}}]}]}}},
        {"class": "QCSplitter", "key": "still", "state": {"port": {"type": "number"}}},
        {"class": "Group", "key": "outer", "state": {
            "nodes": [
                {"class": "Macro", "key": "inner", "state": {
                    "nodes": [{"class": "Rectangle", "key": "box", "state": {"customInputPortStates": {
                        "width": {"value": 100}, "height": {"value": 100}, "color": {"value": "#ff0000"}}}}],
                    "publishedInputPorts": [{"node": "box", "port": "x", "key": "place"},
                                            {"node": "box", "port": "color", "key": "color"}]}}
            ],
            "publishedInputPorts": [{"node": "inner", "port": "place", "key": "place"},
                                    {"node": "inner", "port": "color", "key": "color"}]}}
    ],
    "connections": {"a": {"sourceNode": "moving", "sourcePort": "output_1",
                          "destinationNode": "outer", "destinationPort": "place"}},
    "publishedInputPorts": [{"node": "outer", "port": "color", "key": "boxColor"}],
    "publishedOutputPorts": [{"node": "moving", "port": "output_1", "key": "place"}]
})";

TEST(Composition, PixelsFollowTheGraph) {
    QVariantMap state = dictionaryOf(nested);
    auto composition = compositionOf(state);
    ASSERT_TRUE(composition);
    EXPECT_EQ(composition->inputKeys(), QStringList("boxColor"));
    EXPECT_EQ(composition->outputKeys(), QStringList("place"));

    CompositionRenderer renderer(composition);
    const PixelBufferRef first = renderer.renderImage({960, 540}, 0);
    EXPECT_EQ(colorAt(first, -400, 0), QColor(Qt::red));
    EXPECT_EQ(colorAt(first, 0, 0).alpha(), 0);
    renderer.setValue(QColor(Qt::blue), "boxColor");
    const PixelBufferRef last = renderer.renderImage({960, 540}, 2);
    EXPECT_EQ(colorAt(last, 400, 0), QColor(Qt::blue));
    EXPECT_EQ(colorAt(last, -400, 0).alpha(), 0);
    EXPECT_EQ(renderer.valueForOutputKey("place"), 400.0);

    // Connection "a" is taken from another patch.
    QVariantMap connections = state["connections"].toMap(), connection = connections["a"].toMap();
    connection["sourceNode"] = "still";
    connection["sourcePort"] = "output";
    connections["a"] = connection;
    state["connections"] = connections;
    CompositionRenderer rewired(compositionOf(state));
    const PixelBufferRef still = rewired.renderImage({960, 540}, 2);
    EXPECT_EQ(colorAt(still, 0, 0), QColor(Qt::red));
    EXPECT_EQ(colorAt(still, 400, 0).alpha(), 0);
}

TEST(Composition, StacksOverWhatIsThere) {
    const auto box =
        compositionOf(R"({"nodes": [{"class": "Rectangle", "key": "box", "state": {"customInputPortStates": {
        "width": {"value": 400}, "height": {"value": 400}, "color": {"value": "#00ff00"}}}}],
        "publishedInputPorts": [{"node": "box", "port": "x", "key": "x"}]})");
    const auto reader = compositionOf(R"({"nodes": [{"class": "Picture", "key": "picture", "state": {}}],
        "publishedInputPorts": [{"node": "picture", "port": "image", "key": "hyIn_CompositedLayersImage"}]})");
    CompositionRenderer left(box), right(box), copy(reader);
    left.setValue(-500, "x");
    right.setValue(500, "x");

    Canvas canvas({1280, 720});
    canvas.fill(QRectF(0, 0, 1280, 100), QColor(10, 20, 30));
    const QTransform transform = canvas.transform();
    ASSERT_TRUE(left.render(canvas, 0));
    ASSERT_TRUE(right.render(canvas, 0));
    EXPECT_EQ(canvas.transform(), transform);
    const Image below = canvas.picture();
    const QImage picture = PixelBuffer::image(canvas.finish());
    EXPECT_EQ(picture.pixelColor(5, 5), QColor(10, 20, 30));
    EXPECT_EQ(picture.pixelColor(640 - 333, 360), QColor(Qt::green));
    EXPECT_EQ(picture.pixelColor(640 + 333, 360), QColor(Qt::green));

    // What reads the picture below gets exactly that.
    copy.setValue(QVariant::fromValue(below), "hyIn_CompositedLayersImage");
    EXPECT_EQ(PixelBuffer::image(copy.renderImage({1280, 720}, 0)), picture);
    copy.setValue({}, "hyIn_CompositedLayersImage");
    EXPECT_EQ(PixelBuffer::image(copy.renderImage({1280, 720}, 0)).pixelColor(5, 5).alpha(), 0);
}

TEST(Composition, DrawsWhatIsSoundAndLogsTheRestOnce) {
    const char state[] = R"({
        "nodes": [
            {"class": "Rectangle", "key": "box", "state": {"customInputPortStates": {"nonsense": {"value": 1}}}},
            {"class": "NoSuchPatch", "key": "lost", "state": {"nodes": []}},
            {"class": "QCPlugInPatch", "identifier": "NoSuchPlugIn", "key": "plug"},
            {"class": "QCSplitter", "key": "a", "state": {"port": {"type": "number"}}},
            {"class": "QCSplitter", "key": "b", "state": {"port": {"type": "number"}}},
            "rubbish"
        ],
        "connections": {
            "1": {"sourceNode": "a", "sourcePort": "output", "destinationNode": "b", "destinationPort": "input"},
            "2": {"sourceNode": "b", "sourcePort": "output", "destinationNode": "a", "destinationPort": "input"},
            "3": {"sourceNode": "a", "sourcePort": "output", "destinationNode": "box", "destinationPort": "rotation"},
            "4": {"sourceNode": "lost", "sourcePort": "output", "destinationNode": "box", "destinationPort": "x"},
            "5": {"sourceNode": "nobody", "sourcePort": "output", "destinationNode": "box", "destinationPort": "y"},
            "6": {"sourceNode": "a", "sourcePort": "missing", "destinationNode": "box", "destinationPort": "y"}
        },
        "publishedInputPorts": [{"node": "nobody", "port": "x", "key": "x"}, {"node": "lost", "port": "x", "key": "y"}],
        "publishedOutputPorts": "none"
    })";
    ::testing::internal::CaptureStderr();
    for (int i = 0; i < 3; ++i) {
        CompositionRenderer renderer(compositionOf(state));
        for (int frame = 0; frame < 3; ++frame)
            EXPECT_EQ(colorAt(renderer.renderImage({640, 360}, frame), 0, 0), QColor(Qt::white));
    }
    const std::string log = ::testing::internal::GetCapturedStderr();
    for (const char* text : {"\"NoSuchPatch\" is unknown", "\"NoSuchPlugIn\" is unknown", "no port \"nonsense\"",
                             "no port \"missing\"", "in a circle", "leads to no patch"}) {
        const size_t found = log.find(text);
        EXPECT_NE(found, std::string::npos) << text;
        EXPECT_EQ(log.find(text, found + 1), std::string::npos) << text << " stands there twice";
    }
}

TEST(Composition, DamagedFilesAreNone) {
    ::testing::internal::CaptureStderr();
    const QByteArray sound = writePropertyList(QVariantMap{{"rootPatch", QVariantMap()}}).valueOr({});
    EXPECT_TRUE(Composition::fromData(sound));
    EXPECT_FALSE(Composition::fromData(sound.left(sound.size() / 2)));
    EXPECT_FALSE(Composition::fromData({}));
    EXPECT_FALSE(Composition::fromData(writePropertyList(QVariantMap{{"rootPatch", "text"}}).valueOr({})));
    EXPECT_FALSE(Composition::fromFile("/nowhere.qtz"));
    EXPECT_NE(::testing::internal::GetCapturedStderr().find("/nowhere.qtz"), std::string::npos);
}

TEST(Composition, EndlessNestingAndChainsEnd) {
    QVariantMap state = dictionaryOf(R"({"nodes": [{"class": "Rectangle", "key": "box"}]})");
    for (int i = 0; i < 90; ++i)
        state = {{"nodes", QVariantList{QVariantMap{{"class", "Macro"}, {"key", "inside"}, {"state", state}}}}};
    QVariantList nodes;
    QVariantMap connections;
    for (int i = 0; i < 20'000; ++i) {
        const QString key = QString::number(i), next = QString::number(i + 1);
        nodes.append(QVariantMap{
            {"class", "QCSplitter"}, {"key", key}, {"state", QVariantMap{{"port", QVariantMap{{"type", "number"}}}}}});
        connections.insert(key, QVariantMap{{"sourceNode", key},
                                            {"sourcePort", "output"},
                                            {"destinationNode", next},
                                            {"destinationPort", "input"}});
    }
    const QVariantMap chain{
        {"nodes", nodes},
        {"connections", connections},
        {"publishedOutputPorts", QVariantList{QVariantMap{{"node", "19999"}, {"port", "output"}, {"key", "end"}}}}};
    ::testing::internal::CaptureStderr();
    for (const QVariantMap& tested : {state, chain}) {
        const auto composition = Composition::fromDictionary({{"rootPatch", QVariantMap{{"state", tested}}}});
        EXPECT_TRUE(CompositionRenderer(composition).renderImage({64, 36}, 0));
    }
    ::testing::internal::GetCapturedStderr();
}

TEST(Composition, TellsItsPorts) {
    QVariantMap state = dictionaryOf(R"({
        "nodes": [
            {"class": "QCSplitter", "key": "size", "state": {"port": {"type": "number", "name": "Size", "minimum": 1, "maximum": 9}}},
            {"class": "QCSplitter", "key": "style", "state": {"port": {"type": "index", "menu": ["A", "B"]},
                "customInputPortStates": {"input": {"value": 1}}}},
            {"class": "Picture", "key": "picture"}],
        "publishedInputPorts": [{"node": "style", "port": "input", "key": "style"}, {"node": "size", "port": "input", "key": "size"},
                                {"node": "picture", "port": "image", "key": "inputImage"}],
        "publishedOutputPorts": [{"node": "size", "port": "output", "key": "result"}]})");
    const auto composition =
        compositionOf(state, {{"hy_InputLabel_size", "How large"}, {"inputParameters", QVariantMap{{"size", 4}}}});
    ASSERT_TRUE(composition);
    EXPECT_EQ(composition->inputKeys(), QStringList({"style", "size", "inputImage"}));
    const QVariantMap attributes = composition->attributes();
    EXPECT_FALSE(attributes.contains("rootPatch"));
    EXPECT_EQ(attributes["hy_InputLabel_size"], "How large");
    EXPECT_EQ(attributes["size"], (QVariantMap{{PortAttributeTypeKey, PortTypeNumber},
                                               {PortAttributeNameKey, "Size"},
                                               {PortAttributeMinimumValueKey, 1},
                                               {PortAttributeMaximumValueKey, 9},
                                               {PortAttributeDefaultValueKey, 4.0}}));
    EXPECT_EQ(attributes["style"].toMap()[PortAttributeMenuItemsKey], QVariantList({"A", "B"}));
    EXPECT_EQ(attributes["inputImage"].toMap()[PortAttributeTypeKey], PortTypeImage);
    EXPECT_EQ(attributes["result"].toMap()[PortAttributeTypeKey], PortTypeNumber);
    EXPECT_EQ(CompositionRenderer(composition).valueForInputKey("size"), 4.0);
}
