#include "Compositions.h"
#include "app/core/rendering/HYAsyncImageBufferUploader.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"
#include "app/core/show/Show.h"
#include "platform/data/PropertyList.h"
#include "platform/graphics/Canvas.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

VideoFrameRef frameOfWidth(int width) {
    return std::make_shared<NMCoreVideoFrame>(PixelBuffer::create({width, 2}));
}

struct Feed : Object, RenderedSource {
    QString identifier() const override { return "id"; }
    QString name() const override { return "Camera"; }
    QString typeIdentifier() const override { return "test.feed"; }
    bool isAvailableForUse() const override { return isAvailable; }
    HYVideoSourceType type() const override { return kind; }
    bool hasAudio() const override { return meter.has_value(); }
    std::optional<HYAudioMeterValues> meterValues() const override { return meter; }
    void activateForRenderingTarget(HYRenderingTarget) override {
        if (whileStarting) whileStarting();
    }
    void deactivateForRenderingTarget(HYRenderingTarget) override {}
    void cycleWithLayerTime(double time, double duration) override { cycles << time << duration; }
    VideoFrameRef getVideoFrameForTime(double) override { return frame; }
    VideoFrameRef unfilteredVideoFrame() const override { return frameOfWidth(99); }
    void processMetaData(const QVariantMap& command) override { commands << command; }
    void processPTZValues(const QVariantMap& values) override { commands << values; }

    HYVideoSourceType kind = HYVideoSourceType::Live;
    bool isAvailable = true;
    VideoFrameRef frame = frameOfWidth(4);
    std::optional<HYAudioMeterValues> meter;
    std::function<void()> whileStarting;
    QList<double> cycles;
    QVariantList commands;
};

void render(HYProtocolRenderer& renderer) {
    Canvas canvas({16, 9});
    ASSERT_TRUE(renderer.renderAtTime(canvas, 3, 0.04));
}

// Of the picture that reached the composition in a new frame.
int renderedWidth(HYProtocolRenderer& renderer) {
    render(renderer);
    const Image picture = renderer.valueForOutputKey("out").value<Image>();
    return picture ? int(picture.size().width()) : 0;
}

} // namespace

TEST(SourceFeeder, TheCompositionAlwaysHasTheBoundSourcesPicture) {
    const auto renderer = make<HYProtocolRenderer>(compositionOf({{"inputImage", "image", "out"}}));
    const auto one = make<Feed>(), twin = make<Feed>(), sound = make<Feed>();
    twin->frame = one->frame;
    sound->kind = HYVideoSourceType::NoVideo;
    const std::pair<std::function<void()>, int> steps[] = {
        {[&] { renderer->setSource(one, "inputImage"); }, 4},
        {[&] { renderer->disposeRenderer(); }, 4},
        {[&] { renderer->setSource(twin, "inputImage"); }, 4},
        {[&] { renderer->setSource(nullptr, "inputImage"), renderer->setSource(one, "inputImage"); }, 4},
        {[&] { renderer->clearVideoInputs(); }, 4},
        {[&] { one->frame = frameOfWidth(6); }, 6},
        {[&] { renderer->renderUnfilteredVideo = true; }, 99},
        {[&] { renderer->setSource(sound, "inputImage"); }, 0},
        {[&] { renderer->setSource(one, "inputImage"); }, 99},
        {[&] { renderer->setSource(nullptr, "inputImage"); }, 0}};
    for (const auto& step : steps) {
        step.first();
        EXPECT_EQ(renderedWidth(*renderer), step.second) << &step - steps;
    }
    EXPECT_EQ(sound->cycles, (QList<double>{3, 0.04}));
}

TEST(SourceFeeder, TellsWhatTheCompositionAsksAboutASource) {
    const QString base = "hyIn_VideoSourceA";
    const auto renderer = make<HYProtocolRenderer>(compositionOf({{base + "Image", "image"},
                                                                  {base + "Name", "string"},
                                                                  {base + "Type"},
                                                                  {base + "RemainingTime"},
                                                                  {base + "AudioLevel1"},
                                                                  {base + "AudioLevel0Raw"}}));
    const auto told = [&] {
        QVariantList values;
        for (const QString& key : renderer->inputKeys().mid(1)) values << renderer->valueForInputKey(key);
        return values;
    };
    const auto source = make<Feed>();
    renderer->setSource(source, base + "Image");
    render(*renderer);
    EXPECT_EQ(told(), (QVariantList{"Camera", 2, -1, -INFINITY, -INFINITY})) << "without sound it is silent";
    source->meter = {.peak = {.own = {-6, -7}}, .rms = {.heard = {-8, -9}}};
    render(*renderer);
    EXPECT_EQ(told(), (QVariantList{"Camera", 2, -1, -7, -8}));
    const QVariantList nothing{"None", -1, -1, -INFINITY, -INFINITY};
    renderer->setSource(nullptr, base + "Image");
    render(*renderer);
    EXPECT_EQ(told(), nothing);
    renderer->setSource(source, base + "Image");
    render(*renderer);
    renderer->clearVideoInputs();
    EXPECT_EQ(told(), nothing);
}

TEST(HYProtocolRenderer, OutputsCommandTheSourceInEveryFrame) {
    const auto renderer =
        make<HYProtocolRenderer>(compositionOf({{"film", "image"},
                                                {"command", "string", "hyOut_SourceControl_film"},
                                                {"", "string", "hyOut_SourceControl_nothing", "play"},
                                                {"steer", "structure", "hyOut_SourcePTZControl_film"}}));
    const auto source = make<Feed>();
    renderer->setSource(source, "film");
    render(*renderer);
    renderer->setValue("pause", "command");
    render(*renderer);
    renderer->setValue(QVariantMap{{"pan", 1}}, "steer");
    render(*renderer);
    const QVariantMap pause{{"mediaControlCommand", "pause"}};
    EXPECT_EQ(source->commands, (QVariantList{pause, pause, QVariantMap{{"pan", 1}}}));
}

// The user may be signed in to the page.
TEST(HYProtocolRenderer, AStrangersCompositionClicksOnceTheUserAllowsIt) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("clicks.qtz");
    const QVariantMap click{{"mouseEvent", QVariantMap{{"event", "mousedown"}, {"x", 0.5}, {"y", 0.5}}}};
    ASSERT_TRUE(writePropertyListFile(
        path, compositionDictionary({{"film", "image"}, {"", "structure", "hyOut_SourceControl_film", click}})));
    const auto kind =
        HYCompositionTemplate::withCompositionURL<HYProtocolCompositionTemplate>(QUrl::fromLocalFile(path));
    kind->isFromDocument = true;
    const auto show = make<Show>();
    for (const Reach& reach : CompositionReach::of(*kind).all()) reach.wasRead(show);
    const QList<Reach> held = Reach::heldBackIn(*show);
    EXPECT_EQ(held.size(), 1);

    const auto renderer = make<HYProtocolRenderer>(kind);
    const auto source = make<Feed>();
    renderer->setSource(source, "film");
    render(*renderer);
    EXPECT_TRUE(source->commands.isEmpty());
    Reach::allow(held);
    render(*renderer);
    EXPECT_EQ(source->commands, QVariantList{click});
}

TEST(HYProtocolRenderer, RendersWhileANewSourceTakesItsTimeToStart) {
    const auto renderer = make<HYProtocolRenderer>(compositionOf({{"in", "image", "out"}}));
    const auto old = make<Feed>(), camera = make<Feed>();
    renderer->setSource(old, "in");
    renderer->activateSourcesForRenderingTarget(HYRenderingTargetProgram);
    camera->whileStarting = [&] { std::jthread([&] { EXPECT_EQ(renderedWidth(*renderer), 4); }); };
    QVariant observed, posted;
    const Token tokens[] = {
        renderer->observe("allSources", New, [&](const Change& change) { observed = change.newValue; }),
        NotificationCenter::shared().observe(renderer.get(), HYProtocolRendererVideoSourceDidChangeNotification,
                                             renderer.get(),
                                             [&](Notification& note) { posted = note.userInfo["videoSource"]; })};
    renderer->setSource(camera, "in");
    EXPECT_EQ(observed, QVariantList{toVariant(camera)});
    EXPECT_TRUE(spinUntil([&] { return posted == toVariant(camera); }));
}

TEST(HYProtocolRenderer, ChoosesSourcesAndSoundAsTheCompositionSays) {
    const auto renderer = make<HYProtocolRenderer>(compositionOf({}, {{"hy_AcceptedSources_listed", "a,test.feed"},
                                                                      {"hy_AcceptedSources_other", "b"},
                                                                      {"hy_UseAudioFromSource", "B"}}));
    const auto source = make<Feed>();
    const auto accepting = [&] {
        QStringList keys;
        for (const char* key : {"listed", "other", "picture", "x_TypeAudio"})
            if (renderer->acceptsSource(*source, key)) keys << key;
        return keys.join(' ');
    };
    EXPECT_EQ(accepting(), "listed picture");
    source->kind = HYVideoSourceType::NoVideo;
    source->meter.emplace();
    EXPECT_EQ(accepting(), "listed x_TypeAudio");
    source->isAvailable = false;
    EXPECT_EQ(accepting(), "");
    EXPECT_EQ(
        renderer->inputKeyForVideoSourceProvidingAudioInInputKeys({"hyIn_VideoSourceA", "hyIn_VideoSourceBImage"}),
        "hyIn_VideoSourceBImage");
    EXPECT_EQ(renderer->inputKeyForVideoSourceProvidingAudioInInputKeys({"hyIn_VideoSourceB"}), "");
}

TEST(HYAsyncImageBufferUploader, HasTwoSlotsAndKeepsTheLastPicture) {
    HYAsyncImageBufferUploader uploader;
    Semaphore gate, done;
    QList<int> widths;
    const auto upload = [&](int width) {
        return uploader.uploadImageBuffer(PixelBuffer::create({width, 2}, PixelFormat::RGBA),
                                          [&](const PixelBufferRef& ready) {
                                              gate.take();
                                              EXPECT_EQ(ready->format(), PixelFormat::BGRA);
                                              widths << ready->width();
                                              done.give();
                                          });
    };
    EXPECT_TRUE(upload(2));
    EXPECT_TRUE(upload(4));
    EXPECT_FALSE(upload(6));
    for (int i = 0; i < 2; ++i) {
        gate.give();
        ASSERT_TRUE(done.takeWithin(Seconds(30)));
    }
    EXPECT_EQ(widths, (QList<int>{2, 6}));
}
