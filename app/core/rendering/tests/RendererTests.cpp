#include "Compositions.h"
#include "app/core/rendering/compositions/HYQCPatchProxy.h"
#include "app/core/rendering/compositions/HYRenderer.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/data/PropertyList.h"
#include "platform/graphics/Canvas.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <thread>

using namespace vela;
using namespace vela::testing;

namespace {

// Passes a number on, and lets a test take part in the middle of the frame.
struct FrameHook : Patch {
    FrameHook() : Patch(TimeMode::Idle) {}
    Input<double> input{this, "input"};
    Output<double> output{this, "output"};
    static inline std::function<void()> duringFrame;

    bool execute(const Execution&) override {
        if (duringFrame) duringFrame();
        output = input();
        return true;
    }
};
const bool registered = PatchRegistry::add<FrameHook>({"FrameHook", "", "For tests."});

CompositionRef hookedComposition() {
    return Composition::fromDictionary(
        {{"rootPatch",
          QVariantMap{
              {"class", "Macro"},
              {"state",
               QVariantMap{{"nodes", QVariantList{QVariantMap{{"class", "FrameHook"}, {"key", "hook"}}}},
                           {"publishedInputPorts",
                            QVariantList{QVariantMap{{"node", "hook"}, {"port", "input"}, {"key", "x"}}}},
                           {"publishedOutputPorts",
                            QVariantList{QVariantMap{{"node", "hook"}, {"port", "output"}, {"key", "y"}}}}}}}}});
}

bool render(HYRenderer& renderer, double time = 0) {
    Canvas canvas({16, 9});
    return renderer.renderAtTime(canvas, time);
}

Ref<HYCompositionTemplate> templateOf(const QTemporaryDir& folder, const QVariantMap& root) {
    const QString path = folder.filePath("composition.qtz");
    EXPECT_TRUE(writePropertyListFile(path, root));
    return HYCompositionTemplate::withCompositionURL<HYCompositionTemplate>(QUrl::fromLocalFile(path));
}

} // namespace

TEST(HYRenderer, AValueWrittenDuringAFrameIsReadAtOnceAndDrawnInTheNext) {
    auto renderer = make<HYRenderer>(hookedComposition());
    ASSERT_TRUE(render(*renderer));

    struct Heard {
        QVariant before, now;
        bool isOnMain;
    };
    std::vector<Heard> heard;
    Token token = renderer->observe("patchProxy.x", New | Old, [&](const Change& change) {
        heard.push_back({change.oldValue, change.newValue, isMainThread()});
    });
    FrameHook::duringFrame = [&] {
        FrameHook::duringFrame = {};
        // Somebody else writes twice, while the frame holds the renderer's locks.
        std::thread([&] {
            for (double value : {5.0, 7.0}) {
                renderer->setValue(value, "x");
                EXPECT_EQ(renderer->valueForInputKey("x"), value);
            }
        }).join();
    };
    render(*renderer);
    EXPECT_EQ(renderer->valueForOutputKey("y"), 0.0);
    EXPECT_TRUE(heard.empty()); // the main thread was busy with the frame
    render(*renderer);
    EXPECT_EQ(renderer->valueForOutputKey("y"), 7.0);

    ASSERT_TRUE(spinUntil([&] { return heard.size() == 2; }));
    EXPECT_EQ(heard[0].before, 0.0); // what undo goes back to
    EXPECT_EQ(heard[0].now, 5.0);
    EXPECT_EQ(heard[1].before, 5.0);
    EXPECT_EQ(heard[1].now, 7.0);
    EXPECT_TRUE(heard[0].isOnMain && heard[1].isOnMain);

    renderer->setValue(7, "x"); // the same number
    EXPECT_EQ(heard.size(), 2u);
}

TEST(HYRenderer, ObserversThatWriteHearEverythingInOrder) {
    auto renderer = make<HYRenderer>(hookedComposition());
    render(*renderer);
    std::vector<double> heard;
    Token first = renderer->observe("patchProxy.x", New, [&](const Change& change) {
        if (change.newValue == 1.0) renderer->setValue(2.0, "x");
    });
    Token second =
        renderer->observe("patchProxy.x", New, [&](const Change& change) { heard.push_back(change.value<double>()); });
    renderer->setValue(1.0, "x");
    EXPECT_EQ(heard, (std::vector<double>{1, 2}));
}

TEST(HYRenderer, AnIndexHasNoFraction) {
    auto renderer = make<HYRenderer>(compositionOf({{"choice", "index", "chosen"}}));
    render(*renderer);
    renderer->setValue(2.7, "choice");
    EXPECT_EQ(renderer->valueForInputKey("choice"), 2);
    EXPECT_EQ(renderer->patchProxy->valueForKeyPath("choice.value"), 2);
    render(*renderer);
    EXPECT_EQ(renderer->valueForOutputKey("chosen"), 2);
}

TEST(HYRenderer, WithoutAnInstanceValuesComeFromWhereTheyWereSetLast) {
    QTemporaryDir folder;
    const auto known = templateOf(
        folder, compositionDictionary({{"a", "number", "outA"}, {"b"}, {"c"}, {"tint", "color"}, {"list", "structure"}},
                                      {{"inputParameters", QVariantMap{{"a", 1.0}, {"b", 1.0}, {"c", 1.0}}}}));
    auto renderer = make<HYRenderer>(known);
    const QVariantMap red{{"red", 1.0}, {"green", 0.0}, {"blue", 0.0}, {"alpha", 1.0}};
    renderer->setInputValuesWithPropertyList({{"b", 9.0}});
    renderer->setInputValuesWithPropertyList({{"a", 2.0}, {"tint", red}}); // in place of the former
    EXPECT_TRUE(renderer->setValue(3.0, "a"));
    EXPECT_FALSE(renderer->setValue(3.0, "nobody"));
    EXPECT_EQ(renderer->valueForInputKey("a"), 3.0);
    EXPECT_EQ(renderer->valueForInputKey("b"), 1.0);
    EXPECT_EQ(renderer->valueForInputKey("tint"), QColor(Qt::red));
    EXPECT_EQ(renderer->propertyListFromInputValues(), (QVariantMap{{"a", 3.0}, {"tint", red}}));
    renderer->setValue(-INFINITY, "c");
    EXPECT_EQ(renderer->propertyListFromInputValuesWithInputKeys({"c", "list"}),
              (QVariantMap{{"c", 0.0}, {"list", ""}}));

    // The instance gets them, and gives them back when it goes.
    ASSERT_TRUE(render(*renderer, -5));
    EXPECT_EQ(renderer->valueForOutputKey("outA"), 3.0);
    EXPECT_EQ(renderer->valueForInputKey("tint"), QColor(Qt::red));
    std::thread([&] {
        EXPECT_FALSE(render(*renderer)); // another thread's
        renderer->disposeRenderer();
    }).join();
    EXPECT_TRUE(renderer->renderedOnce());
    renderer->setValue(4.0, "a");
    renderer->disposeRenderer();
    EXPECT_FALSE(renderer->renderedOnce());
    EXPECT_EQ(renderer->valueForInputKey("a"), 4.0);
    EXPECT_FALSE(renderer->valueForOutputKey("outA").isValid());
    std::thread([&] { EXPECT_TRUE(render(*renderer)); }).join();
    EXPECT_EQ(renderer->valueForOutputKey("outA"), 4.0);
}

TEST(HYRenderer, WhatIsSavedBeforeTheFirstFrameLooksTheSame) {
    const auto composition =
        compositionOf({{"title", "string", "text", "Hello"}, {"isShown", "boolean", "shown", true}});
    auto renderer = make<HYRenderer>(composition), opened = make<HYRenderer>(composition);
    opened->setInputValuesWithPropertyList(renderer->propertyListFromInputValuesWithInputKeys(renderer->inputKeys()));
    render(*opened);
    EXPECT_EQ(opened->valueForOutputKey("text"), "Hello");
    EXPECT_EQ(opened->valueForOutputKey("shown"), true);
}

TEST(HYRenderer, NoWriteIsLostWhileInstancesComeAndGo) {
    auto renderer = make<HYRenderer>(compositionOf({{"x", "number", "y"}}));
    std::atomic<bool> isOver = false;
    std::thread rendering([&] {
        for (int frame = 0; !isOver; ++frame) {
            render(*renderer);
            if (frame % 3 == 0) renderer->disposeRenderer();
        }
        render(*renderer);
    });
    for (int i = 1; i <= 2000; ++i) {
        renderer->setValue(double(i), "x");
        ASSERT_EQ(renderer->valueForInputKey("x"), double(i));
    }
    isOver = true;
    rendering.join();
    EXPECT_EQ(renderer->valueForOutputKey("y"), 2000.0);
}

TEST(HYRenderer, TellsInPairsThatPortsChange) {
    auto renderer = make<HYRenderer>(hookedComposition());
    QStringList heard;
    std::vector<Token> tokens;
    for (const QString& name : {HYRendererWillUpdatePatchParams, HYRendererDidUpdatePatchParams})
        tokens.push_back(NotificationCenter::shared().observe(
            renderer.get(), name, renderer.get(), [&](Notification& n) { heard.append(n.name.mid(10, 3)); }));
    render(*renderer);
    render(*renderer);
    EXPECT_EQ(heard.join(' '), "Wil Did");
    renderer->disposeRenderer();
    EXPECT_EQ(heard.join(' '), "Wil Did Wil Did");
}

TEST(HYRenderer, SecretsStayOutOfTheLog) {
    auto renderer = make<HYRenderer>(
        compositionOf({{"key_TypePassword", "string"}, {"user_TypeAccountData", "structure"}, {"title", "string"}}));
    const auto levels = std::pair(sDomainLevel[LogRendering], sDomainLevel[LogLoading]);
    sDomainLevel[LogRendering] = sDomainLevel[LogLoading] = 9;
    ::testing::internal::CaptureStderr();
    renderer->setValue("secret1", "key_TypePassword");
    renderer->setValue(QVariantMap{{"accountAccessToken", "secret2"}}, "user_TypeAccountData");
    renderer->setValue("harmless", "title");
    renderer->valueForInputKey("key_TypePassword");
    renderer->setInputValuesWithPropertyList({{"key_TypePassword", "secret3"}, {"old_TypePassword", "secret4"}});
    const QString log = QString::fromStdString(::testing::internal::GetCapturedStderr());
    std::tie(sDomainLevel[LogRendering], sDomainLevel[LogLoading]) = levels;
    EXPECT_TRUE(log.contains("harmless"));
    EXPECT_TRUE(log.contains("old_TypePassword"));
    EXPECT_FALSE(log.contains("secret")) << qPrintable(log);
}
