#include "Support.h"
#include "platform/composition/Patch.h"

#include <thread>

using namespace vela;
using namespace vela::testing;

// One input and one output of each type, each pair straight connected.
static QVariantMap passage() {
    QVariantList nodes, inputs, outputs;
    for (const QString type : {"boolean", "index", "number", "string", "color", "image", "structure"}) {
        nodes.append(QVariantMap{
            {"class", "QCSplitter"}, {"key", type}, {"state", QVariantMap{{"port", QVariantMap{{"type", type}}}}}});
        inputs.append(QVariantMap{{"node", type}, {"port", "input"}, {"key", type}});
        outputs.append(QVariantMap{{"node", type}, {"port", "output"}, {"key", type}});
    }
    return {{"nodes", nodes}, {"publishedInputPorts", inputs}, {"publishedOutputPorts", outputs}};
}

TEST(CompositionRenderer, ConvertsAndAnswersAtOnce) {
    CompositionRenderer renderer(compositionOf(passage()));
    const QVariantMap red{{"red", 1.0}, {"green", 0.0}, {"blue", 0.0}, {"alpha", 1.0}};
    const struct {
        const char* key;
        QVariant value, expected;
    } cases[] = {
        {"index", 2.7, 2},
        {"index", -3, 0},
        {"index", true, 1},
        {"number", "12.5 px", 12.5},
        {"number", 3, 3.0},
        {"number", "", 0.0},
        {"string", 0.1 + 0.2, "0.3"},
        {"string", 42, "42"},
        {"boolean", "no", false},
        {"boolean", "Hello", true},
        {"boolean", 0.5, true},
        {"boolean", jsonNull(), false},
        {"color", red, QColor(Qt::red)},
        {"color", "#0000ff80", QColor(0, 0, 255, 128)},
        {"color", QVariantMap{{"red", 1}}, QColor()},
        {"structure", QVariantList{1, "a"}, QVariantList{1, "a"}},
        {"structure", 5, {}},
    };
    for (const auto& [key, value, expected] : cases) {
        EXPECT_TRUE(renderer.setValue(value, key));
        EXPECT_EQ(renderer.valueForInputKey(key), expected) << key << " " << qPrintable(value.toString());
        renderer.renderImage({16, 9}, 0);
        EXPECT_EQ(renderer.valueForOutputKey(key), expected) << key;
    }
    renderer.setValue(2.5, "number");
    renderer.renderImage({16, 9}, 0);
    EXPECT_EQ(renderer.valueForOutputKey("number", PortType::String), "2.5");
    EXPECT_FALSE(renderer.valueForOutputKey("number", PortType::Image).isValid());
    EXPECT_FALSE(renderer.setValue(1, "nobody"));
    EXPECT_FALSE(renderer.valueForInputKey("nobody").isValid());
    EXPECT_FALSE(renderer.valueForInputKey("enable").isValid());
}

TEST(CompositionRenderer, SavesValuesAsAPropertyList) {
    CompositionRenderer first(compositionOf(passage())), second(compositionOf(passage()));
    QImage picture(4, 2, QImage::Format_ARGB32_Premultiplied);
    picture.fill(Qt::green);
    first.setValue(picture, "image");
    first.setValue(QColor(Qt::red), "color");
    first.setValue("Hello", "string");
    first.setValue(QVariantMap{{"tint", QColor(Qt::blue)}}, "structure");
    const auto data = writePropertyList(first.propertyListFromInputValues());
    ASSERT_TRUE(data);
    QVariantMap values = readPropertyList(*data)->root.toMap();
    EXPECT_EQ(values["image"].toByteArray().left(2), "II"); // TIFF
    EXPECT_EQ(values["structure"].toMap()["tint"].toMap()["blue"], 1.0);

    EXPECT_EQ(propertyListFromPortValue(QVariantList{"A", jsonNull(), 3}).toList(), (QVariantList{"A", "", 3}))
        << "remote control sends tables with empty cells";

    values["unknown"] = 1;
    values.remove("number");
    second.setValue(5, "number");
    second.setInputValuesWithPropertyList(values);
    EXPECT_EQ(second.valueForInputKey("number"), 5.0);
    EXPECT_EQ(second.valueForInputKey("color"), QColor(Qt::red));
    EXPECT_EQ(second.valueForInputKey("string"), "Hello");
    EXPECT_EQ(second.valueForInputKey("image").value<Image>().toImage().pixelColor(1, 1), QColor(Qt::green));
}

TEST(CompositionRenderer, AbsentValuesGiveTheCompositionsDefault) {
    const auto composition = compositionOf(dictionaryOf(R"({"nodes": [{"class": "Rectangle", "key": "box", "state": {
        "customInputPortStates": {"width": {"value": 300}}}}],
        "publishedInputPorts": [{"node": "box", "port": "width", "key": "width"}, {"node": "box", "port": "opacity", "key": "opacity"}]})"));
    CompositionRenderer renderer(composition);
    for (const char* key : {"width", "opacity"}) {
        renderer.setValue(7, key);
        renderer.setValue({}, key);
    }
    EXPECT_EQ(renderer.valueForInputKey("width"), 300.0);
    EXPECT_EQ(renderer.valueForInputKey("opacity"), 1.0);
}

TEST(CompositionRenderer, TimeIsNeverNegativeAndGroupsMayHaveTheirOwn) {
    CompositionRenderer renderer(compositionOf(R"({
        "nodes": [
            {"class": "Expression", "key": "outside", "state": {"expression": "time"}},
            {"class": "Macro", "key": "slow", "state": {
                "customInputPortStates": {"_time": {"value": 100}},
                "nodes": [{"class": "Expression", "key": "inside", "state": {"expression": "time"}}],
                "publishedOutputPorts": [{"node": "inside", "port": "result", "key": "time"}]}}],
        "publishedOutputPorts": [{"node": "outside", "port": "result", "key": "outside"}, {"node": "slow", "port": "time", "key": "inside"}]})"));
    for (auto [time, expected] : {std::pair(-5.0, 0.0), {2.5, 2.5}, {1.0, 1.0}, {std::nan(""), 0.0}}) {
        renderer.renderImage({16, 9}, time);
        EXPECT_EQ(renderer.valueForOutputKey("outside"), expected);
        EXPECT_EQ(renderer.valueForOutputKey("inside"), 100.0);
    }
}

TEST(CompositionRenderer, SnapshotIsWhatWasDrawnLast) {
    CompositionRenderer renderer(compositionOf(R"({"nodes": [
        {"class": "Counter", "key": "count", "state": {"customInputPortStates": {"start": {"value": 100}}}},
        {"class": "Rectangle", "key": "box", "state": {"customInputPortStates": {"color": {"value": "#ff0000"}}}}],
        "connections": {"a": {"sourceNode": "count", "sourcePort": "count", "destinationNode": "box", "destinationPort": "width"}},
        "publishedInputPorts": [{"node": "count", "port": "up", "key": "up"}]})"));
    const QImage drawn = PixelBuffer::image(renderer.renderImage({320, 180}, 0));
    renderer.setValue(true, "up"); // for the next render
    EXPECT_EQ(PixelBuffer::image(renderer.snapshot({320, 180})), drawn);
    EXPECT_EQ(colorAt(renderer.snapshot({64, 36}), 0, 0), QColor(Qt::red));
}

TEST(CompositionRenderer, MeasuresPatchesWhenAsked) {
    CompositionRenderer renderer(compositionOf(R"({"nodes": [{"class": "Macro", "key": "outer", "state": {
        "nodes": [{"class": "Text", "key": "title", "state": {"customInputPortStates": {"string": {"value": "Hello"}}}}]}}]})"));
    renderer.renderImage({320, 180}, 0);
    Patch& outer = *renderer.patch().subpatches().at(0);
    Patch& title = *outer.subpatches().at(0);
    EXPECT_EQ(title.name(), "title");
    EXPECT_EQ(title.className(), "Text");
    EXPECT_EQ(title.renderDuration(), 0u);
    Patch::isTimed = true;
    renderer.renderImage({320, 180}, 1);
    Patch::isTimed = false;
    EXPECT_GT(title.renderDuration(), 0u);
    EXPECT_GE(outer.renderDuration(), title.renderDuration());
    renderer.patch().resetRenderDuration();
    EXPECT_EQ(title.renderDuration(), 0u);
}

// Made here, rendered there, destroyed elsewhere; all of one composition.
TEST(CompositionRenderer, ManyInstancesRunAtOnce) {
    const auto composition = compositionOf(R"({"nodes": [
        {"class": "Repeat", "key": "rows", "state": {"customInputPortStates": {"count": {"value": 5}}, "nodes": [
            {"class": "Expression", "key": "y", "state": {"expression": "index * 100 - 200"}},
            {"class": "Text", "key": "text", "state": {}}],
            "connections": {"a": {"sourceNode": "y", "sourcePort": "result", "destinationNode": "text", "destinationPort": "y"}},
            "publishedInputPorts": [{"node": "text", "port": "string", "key": "string"}]}}],
        "publishedInputPorts": [{"node": "rows", "port": "string", "key": "string"}]})");
    std::vector<std::unique_ptr<CompositionRenderer>> renderers;
    for (int i = 0; i < 4; ++i) renderers.push_back(std::make_unique<CompositionRenderer>(composition));
    std::vector<std::thread> threads;
    for (auto& renderer : renderers)
        threads.emplace_back([&renderer] {
            for (int frame = 0; frame < 20; ++frame) {
                renderer->setValue(frame, "string");
                EXPECT_TRUE(renderer->renderImage({160, 90}, frame / 30.0));
            }
        });
    for (auto& thread : threads) thread.join();
    std::thread([&] { renderers.clear(); }).join();
}

TEST(CompositionRenderer, AnInstanceThatOutgrowsItsBudgetDrawsNothing) {
    const auto repeated = [](int count) {
        QVariantMap state = dictionaryOf(R"({"nodes": [{"class": "Clear", "key": "fill", "state":
            {"customInputPortStates": {"color": {"value": "#ff0000"}}}}]})");
        for (int depth = 0; depth < 3; ++depth) {
            state["customInputPortStates"] = QVariantMap{{"count", QVariantMap{{"value", count}}}};
            state = {{"nodes", QVariantList{QVariantMap{{"class", "Repeat"}, {"key", "many"}, {"state", state}}}}};
        }
        return compositionOf(state, {{"name", "Greedy"}});
    };
    CompositionRenderer greedy(repeated(1000)), modest(repeated(10));
    ::testing::internal::CaptureStderr();
    for (int frame = 0; frame < 3; ++frame) EXPECT_EQ(colorAt(greedy.renderImage({32, 18}, frame), 0, 0).alpha(), 0);
    EXPECT_EQ(QString::fromStdString(::testing::internal::GetCapturedStderr()).count("Greedy"), 1);
    EXPECT_EQ(colorAt(modest.renderImage({32, 18}, 0), 0, 0), QColor(Qt::red));
}

TEST(CompositionRenderer, AnInstanceDrawsNothingWhileItsPicturesAreTooMany) {
    const auto node = [](const char* kind, const QVariantMap& inputs, const QVariantList& inside = {}) {
        QVariantMap ports;
        for (const auto& [key, value] : inputs.toStdMap()) ports[key] = QVariantMap{{"value", value}};
        return QVariant(QVariantMap{{"class", kind},
                                    {"key", kind},
                                    {"state", QVariantMap{{"customInputPortStates", ports}, {"nodes", inside}}}});
    };
    const QVariant red = node("Clear", {{"color", "#ff0000"}});
    const QVariant many = node("Repeat", {{"count", 1000}}, {node("Group", {{"opacity", 0.5}}, {red})});
    CompositionRenderer renderer(compositionOf(QVariantMap{{"nodes", QVariantList{many}}}, {{"name", "Glutton"}}));
    ::testing::internal::CaptureStderr();
    for (int frame = 0; frame < 3; ++frame)
        EXPECT_EQ(colorAt(renderer.renderImage({1280, 720}, frame), 0, 0).alpha(), 0);
    EXPECT_EQ(QString::fromStdString(::testing::internal::GetCapturedStderr()).count("Glutton"), 1);
    EXPECT_GT(colorAt(renderer.renderImage({32, 18}, 3), 0, 0).alpha(), 250);
}
