#include "platform/composition/CompositionRenderer.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/data/Files.h"

#include "../CompositionCompiler.h"
#include "../PatchReference.h"
#include "../Screenplay.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;

namespace {

class Compiler : public ::testing::Test {
protected:
    QString write(const QString& name, const QByteArray& content) {
        const QString path = folder_.filePath(name);
        EXPECT_TRUE(writeFileAtomically(path, content));
        return path;
    }
    CompositionRef compile(const QByteArray& json) {
        const auto compiled = compileComposition(write("composition.json", json));
        EXPECT_TRUE(compiled) << qPrintable(compiled.error().localizedDescription());
        return compiled ? Composition::fromDictionary(compiled->root) : nullptr;
    }
    QString errorOf(const QByteArray& json) {
        return compileComposition(write("wrong.json", json)).error().localizedDescription();
    }
    // The value of the output "result" after a frame.
    QVariant result(const QByteArray& json, const QVariantMap& inputs = {}) {
        CompositionRenderer renderer(compile(json));
        renderer.setInputValuesWithPropertyList(inputs);
        renderer.renderImage({192, 108}, 0);
        return renderer.valueForOutputKey("result");
    }
    QTemporaryDir folder_;
};

} // namespace

TEST_F(Compiler, LeadsValuesThroughGroups) {
    const char* cases[] = {
        // from outside into two groups
        R"({"inputs": {"x": 5}, "nodes": {"a": {"class": "Macro", "nodes": {"b": {"class": "Macro", "nodes": {
            "c": {"class": "QCInterpolation", "inputValue1": "=x + 1"}}}}}}, "outputs": {"result": "=a.b.c.outputValue"}})",
        // from one group into another, and named before it is declared
        R"({"inputs": {"x": 5}, "nodes": {
            "first": {"class": "Macro", "nodes": {"sum": {"class": "QCInterpolation", "inputValue1": "=second.inner.outputValue"}}},
            "second": {"class": "Macro", "nodes": {"inner": {"class": "QCInterpolation", "inputValue1": "=x + 1"}}}
         }, "outputs": {"result": "=first.sum.outputValue"}})",
        // through a macro that is used twice
        R"({"inputs": {"x": 4}, "macros": {"Next": {"inputs": {"value": 0}, "nodes": {}, "outputs": {"more": "=value + 1"}}},
            "nodes": {"a": {"class": "Next", "value": "=x"}, "b": {"class": "Next", "value": "=a.more"}},
            "outputs": {"result": "=b.more"}})",
        // from a group into the declared output of a later one
        R"({"inputs": {"x": 5}, "nodes": {
            "first": {"class": "Macro", "nodes": {"sum": {"class": "QCInterpolation", "inputValue1": "=second.next"}}},
            "second": {"class": "Macro", "nodes": {}, "outputs": {"next": "=x + 1"}}
         }, "outputs": {"result": "=first.sum"}})",
        // members of structures, constants and comments
        R"({"inputs": {"data": {"type": "structure", "value": {"rows": [{"n": 2}, {"n": 3}]}}}, // here
            "nodes": {}, "outputs": {"result": "=data.rows.0.n + data.rows.1.n + 1",}})",
    };
    for (const char* json : cases) EXPECT_EQ(result(json).toDouble(), 6) << json;
}

TEST_F(Compiler, MacrosComeFromOtherFiles) {
    write("logo.png", "no picture");
    write(
        "common.json",
        R"({"include": ["composition.json"], "macros": {"Half": {"inputs": {"x": 0}, "nodes": {}, "outputs": {"y": "=x / 2"}}}})");
    const QByteArray json = R"({"include": ["common.json"], "hy_LayerPreview": {"file": "logo.png"},
        "nodes": {"half": {"class": "Half", "x": 8}}, "outputs": {"result": "=half"}})";
    EXPECT_EQ(result(json), 4.0);
    const auto compiled = compileComposition(folder_.filePath("composition.json"));
    EXPECT_EQ(compiled->root["hy_LayerPreview"], QByteArray("no picture"));
    QStringList names;
    for (const QString& file : compiled->files) names.append(QDir(folder_.path()).relativeFilePath(file));
    EXPECT_EQ(names, QStringList({"composition.json", "common.json", "logo.png"}));
}

TEST_F(Compiler, DeclaresInputs) {
    const auto composition = compile(R"({"name": "Test", "inputs": {
        "hyIn_OnAir": null, "hyIn_VideoSourceAImage": null, "go_TypeSignal": null, "title": "Hello", "tint": "#ff000080",
        "style": {"menu": ["Plain", "Bold"], "value": "bold", "label": "Style"}, "size": {"value": 4, "maximum": 9, "unit": "px"}
    }, "nodes": {}})");
    ASSERT_TRUE(composition);
    const QVariantMap attributes = composition->attributes();
    const auto attribute = [&](const char* input, const QString& key) { return attributes[input].toMap()[key]; };
    EXPECT_EQ(composition->inputKeys(),
              QStringList({"hyIn_OnAir", "hyIn_VideoSourceAImage", "go_TypeSignal", "title", "tint", "style", "size"}));
    EXPECT_EQ(attribute("hyIn_OnAir", PortAttributeTypeKey), PortTypeBoolean);
    EXPECT_EQ(attribute("go_TypeSignal", PortAttributeTypeKey), PortTypeBoolean);
    EXPECT_EQ(attribute("hyIn_VideoSourceAImage", PortAttributeTypeKey), PortTypeImage);
    EXPECT_EQ(attribute("tint", PortAttributeDefaultValueKey), QColor(255, 0, 0, 128));
    EXPECT_EQ(attribute("style", PortAttributeDefaultValueKey), 1);
    EXPECT_EQ(attribute("style", PortAttributeMenuItemsKey), QVariantList({"Plain", "Bold"}));
    EXPECT_EQ(attribute("size", PortAttributeMaximumValueKey), 9);
    EXPECT_EQ(attributes["hy_InputLabel_style"], "Style");
    EXPECT_EQ(attributes["hy_UnitLabel_size"], "px");
    EXPECT_EQ(attributes["name"], "Test");
    EXPECT_EQ(attributes["inputParameters"].toMap()["title"], "Hello");
    EXPECT_EQ(attributes["inputParameters"].toMap()["tint"].toMap()["red"], 1.0);
}

TEST_F(Compiler, SaysWhatIsWrongAndWhere) {
    write("macros.json", "{\"macros\": {\"Bad\": {\"nodes\": {\n\"a\": {\"class\": \"Nothing\"}}}}}");
    const std::pair<const char*, const char*> cases[] = {
        {"{\"nodes\": {\n\"a\": {\"class\": \"Rectangle\", \"witdh\": 3}}}",
         "wrong.json:2: a (Rectangle) has no input witdh; it has enable, x,"},
        {"{\"nodes\": {\"a\": {\"class\": \"Rectangel\"}}}", "wrong.json:1: there is no patch class Rectangel"},
        {"{\"nodes\": {\"a\": {\"class\": \"Rectangle\",\n\n\"x\": \"=b + 1\"}}}", "wrong.json:3: nothing is called b"},
        {"{\"nodes\": {\"a\": {\"class\": \"Rectangle\", \"x\": \"=1 +\"}}}", "at character 4"},
        {"{\"nodes\": {\"a\": {\"class\": \"Rectangle\", \"x\": \"left\"}}}", "a.x wants a value of the type number"},
        {"{\"nodes\": {\"a\": {\"class\": \"Rectangle\", \"gradient\": \"Conical\"}}}",
         "a.gradient wants one of None, Linear, Radial"},
        {"{\"nodes\": {\"a\": {\"class\": \"Rectangle\"}, \"a\": {}}}", "\"a\" stands here twice"},
        {"{\"nodes\": {\"a\": {\"class\": \"Rectangle\"}}\n\"b\": 1}", "wrong.json:2: \",\" is missing"},
        {"{\"inputs\": {\"a\": null}, \"nodes\": {}}", "the input a needs a type"},
        {"{\"include\": [\"macros.json\"], \"nodes\": {\"a\": {\"class\": \"Bad\"}}}",
         "macros.json:2: there is no patch class Nothing"},
        {"{\"macros\": {\"M\": {\"nodes\": {\"m\": {\"class\": \"M\"}}}}, \"nodes\": {\"a\": {\"class\": \"M\"}}}",
         "contains itself"},
        {R"({"nodes": {"a": {"class": "Smooth", "value": "=b + 1"}, "b": {"class": "Smooth", "value": "=a"}}})",
         "wrong.json:1: a circle: a needs b needs a"},
        {"{\"include\": [\"nowhere.json\"]}", "can't read"},
        {"{\"nodes\": {\"a\": {\"class\": \"Macro\", \"nodes\": {}, \"outputs\": {\"b\": \"=a.b\"}}}}",
         "nothing is called a.b"},
    };
    for (const auto& [json, expected] : cases)
        EXPECT_TRUE(errorOf(json).contains(expected)) << json << "\n" << qPrintable(errorOf(json));
}

// Every patch has an example that works, and the page for authors tells of all of them.
TEST_F(Compiler, ExamplesWorkAndThePageIsTrue) {
    QImage(4, 4, QImage::Format_RGB32).save(folder_.filePath("sign.png"));
    ::testing::internal::CaptureStderr();
    for (const PatchInfo& info : PatchRegistry::shared().patches()) {
        if (info.category.isEmpty()) continue;
        EXPECT_FALSE(info.example.isEmpty()) << qPrintable(info.className);
        const auto composition =
            compile(R"({"inputs": {"camera": {"type": "image"}, "other": {"type": "image"}, "title": "Hello",
            "on": true, "press": false, "level": 0.5, "shown": 1, "clock": 2, "hyIn_OnAir": null, "hyIn_Events": null,
            "hyIn_LeavingPictures": null, "list": {"type": "structure", "value": [{"name": "A"}, {"name": "B"}]}}, "nodes": {)" +
                    info.example.toUtf8()
                        .replace("\"clock\": {", "\"clock_\": {")
                        .replace("\"shown\": {", "\"shown_\": {")
                        .replace("\"other\": {", "\"other_\": {") +
                    "}}");
        ASSERT_TRUE(composition) << qPrintable(info.className);
        CompositionRenderer renderer(composition);
        renderer.setValue(QImage(folder_.filePath("sign.png")), "camera");
        for (double time : {0.0, 0.5}) EXPECT_TRUE(renderer.renderImage({192, 108}, time));
    }
    EXPECT_EQ(::testing::internal::GetCapturedStderr(), "");

    const auto page = readFile(qEnvironmentVariable("VELA_SOURCE_DIR") + "/docs/patches.md");
    ASSERT_TRUE(page);
    EXPECT_EQ(withPatchReference(QString::fromUtf8(*page)), QString::fromUtf8(*page))
        << "Run: build/bin/vela-composition docs docs/patches.md";
}

TEST_F(Compiler, ScreenplayChangesInputsInTime) {
    const auto composition = compile(R"({"inputs": {"on": false, "color": "#ff0000"}, "nodes": {
        "shown": {"class": "Transition", "on": "=on", "duration": 1, "easing": "Linear"},
        "box": {"class": "Rectangle", "width": 1920, "height": 1080, "color": "=color", "opacity": "=shown"}}})");
    Screenplay screenplay;
    EXPECT_TRUE(screenplay.add("on=true@1", *composition));
    EXPECT_TRUE(screenplay.add("color=#0000ff", *composition));
    EXPECT_FALSE(screenplay.add("nobody=1", *composition));
    const auto pictures = screenplay.play(composition, {0.5, 1.5, 3}, {64, 36}, 30, {});
    ASSERT_EQ(pictures.size(), 3u);
    EXPECT_EQ(pictures[0].pixelColor(9, 9).alpha(), 0);
    EXPECT_NEAR(pictures[1].pixelColor(9, 9).alpha(), 132, 9);
    EXPECT_EQ(pictures[2].pixelColor(9, 9), QColor(Qt::blue));
    EXPECT_EQ(contactSheet(pictures).size(), QSize(136, 80));
}
