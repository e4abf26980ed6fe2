// What scripts and panels rely on through an evening.
#include "RemoteTest.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/rendering/tests/Compositions.h"
#include "app/core/sources/SourceKind.h"

#include <future>

namespace vela::testing {
namespace {

struct Scripts : RemoteTest {
    // A kind of layers that nobody has installed here.
    void bringLayerKind(const QString& identifier, const QList<PassedPort>& ports) {
        const QString name = identifier + ".qtz";
        ASSERT_TRUE(writePropertyListFile(folder.filePath(name),
                                          compositionDictionary(ports, {{"hy_LayerIdentifier", identifier}})));
        HYLayerTemplateRepository::sharedLayerTemplateRepository().addCompositionTemplates(
            {QVariantMap{{"compositionIdentifier", identifier}, {"version", 1.0}, {"filename", name}}}, folder.path(),
            show);
    }
};

// Takes its time to be drawn, as a large picture does.
struct SlowFrame : NMVideoFrame {
    explicit SlowFrame(const std::shared_future<void>& drawn) : drawn(drawn) {}
    Image videoFrame() const override { return drawn.wait(), Image(); }
    QSize videoSize() const override { return {16, 9}; }
    PixelBufferRef imageBuffer() const override { return nullptr; }
    const std::shared_future<void> drawn;
};

// Comes and goes by itself.
class Guest : public HYSource {
public:
    using HYSource::HYSource;
    Property<bool> isThere{this, "isThere"};
    static inline const Fields fields{{.key = "isThere", .apiKey = "connected", .isReadOnly = true}};
    HYSourceCategory category() const override { return HYSourceCategory::VelaDials; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
};
const bool added = addSourceKind<Guest>("Guest", "test.guest");

TEST_F(Scripts, APressDoesNotWaitForPictures) {
    const auto source = addPicture(show, "Wall", {16, 9}, Qt::red);
    ASSERT_TRUE(eventually([&] { return source->videoFrame() != nullptr; }));
    std::promise<void> drawn;
    source->scheduleVideoFrame(std::make_shared<SlowFrame>(drawn.get_future().share()));
    const QString picture = apiEndpointForSource(show->identifier(), source->identifier()) + "/picture";
    constexpr int requests = 80; // more than may wait
    int answered = 0, refused = 0;
    bool isPressed = false;
    for (int i = 0; i < requests; ++i)
        sendRequest({QUrl(httpUrlForEndpoint(picture))}, Queue::main(), [&](const Result<HttpAnswer>& answer) {
            ++answered;
            refused += answer && answer->status == 503;
        });
    sendRequest({QUrl(httpUrlForEndpoint(D))}, Queue::main(), [&](const auto&) { isPressed = true; });
    EXPECT_TRUE(spinUntil([&] { return isPressed; }, 30000));
    EXPECT_TRUE(spinUntil([&] { return refused > 0; }, 30000)) << "else they pile up for hours";
    drawn.set_value();
    EXPECT_TRUE(eventually([&] { return answered == requests && isPressed; }));
}

TEST_F(Scripts, GetNoSoundWhenTheyWantNone) {
    const Reply test = ask("POST", D + "/sources", R"({"source-type": "com.nemba.velaCast.sources.testvideoaudio"})");
    const QString source = test["data/id"].toString(), L = postLayer("videoswitcher");
    const QString V = get(L + "/variants")["data/0/links/self"].toString();
    const QString values = R"({"input-values": {"hyIn_Sound_TypeAudio": "", "hyIn_VideoSourceAImage": "%1"}})";
    const QVariant set = ask("PATCH", V, values.arg(source))["data/attributes/input-values"];
    EXPECT_EQ(at(set, "hyIn_VideoSourceAImage"), source);
    EXPECT_NE(at(set, "hyIn_Sound_TypeAudio"), source);
}

TEST_F(Scripts, MakeLayersOfAKindThatTheShowHasBrought) {
    bringLayerKind("score", {{"x"}});
    EXPECT_EQ(ask("POST", D + "/layers", R"({"layerType": "score"})").status, 201);
}

TEST_F(Scripts, GiveALayerTheValuesOfAnotherAndNotItsName) {
    const QString name = "hyIn_RuntimeIdentifier";
    bringLayerKind("steering", {{name, "string"}, {"x"}});
    const auto newVariant = [&] {
        const Reply layer = ask("POST", D + "/layers", R"({"layerType": "steering"})");
        return get(layer.self() + "/variants")["data/0/links/self"].toString();
    };
    const QString from = newVariant(), to = newVariant();
    const auto valuesOf = [](const QString& variant) { return get(variant)["data/attributes/input-values"].toMap(); };
    ask("PATCH", from, R"({"input-values": {"x": 5}})");
    const QVariant own = valuesOf(to)[name];
    ASSERT_NE(own, valuesOf(from)[name]);
    ask("PATCH", to, QString::fromStdString(jsonText(QVariantMap{{"input-values", valuesOf(from)}})));
    EXPECT_EQ(valuesOf(to)["x"], 5);
    EXPECT_EQ(valuesOf(to)[name], own);
}

TEST_F(Scripts, HearWhoComesByHimself) {
    const auto guest = make<Guest>(show);
    show->sourceRepository->insertSource(guest);
    const Listener listener;
    guest->isThere = true;
    EXPECT_TRUE(listener.hears(apiEndpointForSource(show->identifier(), guest->identifier()),
                               "data/attributes/connected", true));
}

TEST_F(Scripts, HearWhichInputsHaveNoUseNow) {
    const QString V = get(postLayer("lowerthirds") + "/variants")["data/0/links/self"].toString();
    const auto setTransition = [&](int type) {
        ask("PATCH", V, QString(R"({"input-values": {"hyIn_TransitionType": %1}})").arg(type));
    };
    const auto hidesAny = [](const QByteArray& resource) { return resource.contains(R"("hidden":true)"); };
    for (const bool isCut : {true, false}) { // which has no duration
        setTransition(isCut ? 0 : 1);
        ASSERT_TRUE(eventually([&] { return hidesAny(get(V).body) == isCut; }));
    }
    const Listener listener;
    setTransition(0);
    EXPECT_TRUE(eventually([&] {
        const QVariantList told = listener.about(V);
        return !told.isEmpty() && hidesAny(QByteArray::fromStdString(jsonText(told.last())));
    }));
}

} // namespace
} // namespace vela::testing
