// The compositions that come with the application, read from its bundle as the application does.
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/InputLabels.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/HYFilterTemplate.h"
#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"
#include "app/core/rendering/tests/Comments.h"
#include "platform/composition/PlugInHost.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/graphics/Canvas.h"
#include "platform/testing/Testing.h"

#include <QDir>
#include <QFileInfo>
#include <gtest/gtest.h>

using namespace vela;

namespace {

struct ShippedCompositions : ::testing::Test {
    static void SetUpTestSuite() {
        const QDir plugIns(Bundle::main().plugInsPath());
        for (const QString& name : plugIns.entryList({"*.plugin"}, QDir::Dirs))
            EXPECT_TRUE(PlugInHost::shared().load(plugIns.filePath(name))) << qPrintable(name);
    }
    void SetUp() override { ::testing::internal::CaptureStderr(); }
    void TearDown() override { EXPECT_EQ(::testing::internal::GetCapturedStderr(), "") << "nothing is logged"; }

    template <typename T> static QList<Ref<T>> templates(const QString& folder) {
        QList<Ref<T>> result;
        for (const QString& path : filesBelow(Bundle::main().resourcePath() + '/' + folder, {"qtz"})) {
            result.append(HYCompositionTemplate::withCompositionURL<T>(QUrl::fromLocalFile(path)));
            EXPECT_TRUE(result.last() && result.last()->composition()) << qPrintable(path);
        }
        EXPECT_FALSE(result.isEmpty());
        return result;
    }
};

constexpr QSize small(320, 180), full(1920, 1080);

QImage pictureOf(HYRenderer& renderer, double time, QSize size = small) {
    Canvas canvas(size);
    EXPECT_TRUE(renderer.renderAtTime(canvas, time));
    return PixelBuffer::image(canvas.finish());
}

// Whether anything was drawn in those columns.
bool hasContent(const QImage& picture, int from, int to) {
    for (int y = 0; y < picture.height(); ++y)
        for (int x = from; x < to; ++x)
            if (qAlpha(picture.pixel(x, y))) return true;
    return false;
}

bool draws(HYRenderer& renderer, double time, QSize size = small) {
    return hasContent(pictureOf(renderer, time, size), 0, size.width());
}

// The largest difference of any channel of any pixel.
int difference(const QImage& a, const QImage& b) {
    int largest = 0;
    for (qsizetype i = 0; i < a.sizeInBytes(); ++i)
        largest = std::max(largest, std::abs(int(a.constBits()[i]) - int(b.constBits()[i])));
    return largest;
}

QImage filled(QSize size, Qt::GlobalColor color) {
    QImage picture(size, QImage::Format_RGB32);
    picture.fill(color);
    return picture;
}

Ref<HYProtocolRenderer> layerNamed(const QString& file) {
    const QString path = Bundle::main().resource(file, "qtz", "Compositions");
    return make<HYProtocolRenderer>(
        HYCompositionTemplate::withCompositionURL<HYProtocolCompositionTemplate>(QUrl::fromLocalFile(path)));
}

void setIfThere(HYProtocolRenderer& renderer, const QString& key, const QVariant& value) {
    if (renderer.inputKeys().contains(key)) renderer.setValue(value, key);
}

// Gives a layer something to show, whatever it is for.
void provideFor(HYProtocolRenderer& renderer) {
    const QVariantMap comment{{"UserName", "Ada"}, {"Comment", "Hello"}};
    const QVariantMap statistics{{"liveBroadcastStatistics", QVariantMap{{"concurrentViewers", 7}}}},
        audience{{"hy_socialService_youtube", statistics}};
    for (const QString& key : renderer.ports().sourceInputKeys) {
        setIfThere(renderer, key, filled({64, 36}, Qt::red));
        setIfThere(renderer, sourceInformationKey(key, HYProtocolSuffixRemainingTime), 7.0);
        setIfThere(renderer, sourceInformationKey(key, HYProtocolSuffixData), audience);
    }
    setIfThere(renderer, HYProtocolInputLiveComment, comment);
    setIfThere(renderer, HYProtocolInputLatestComments, vela::testing::latestComments({comment}));
}

void checkInput(const QString& key, const QVariantMap& attributes) {
    SCOPED_TRACE(qPrintable(key));
    const QString label = labelStringForInputKey(key, attributes);
    EXPECT_FALSE(label.isEmpty() || label.contains('_') || label.startsWith("hy")) << qPrintable(label);
    const QVariantMap port = attributes.value(key).toMap();
    const QVariant value = port.value(PortAttributeDefaultValueKey), least = port.value(PortAttributeMinimumValueKey),
                   most = port.value(PortAttributeMaximumValueKey);
    EXPECT_TRUE(!least.isValid() || value.toDouble() >= least.toDouble());
    EXPECT_TRUE(!most.isValid() || value.toDouble() <= most.toDouble());
    const QVariantList menu = port.value(PortAttributeMenuItemsKey).toList();
    EXPECT_TRUE(menu.isEmpty() || value.toInt() < menu.size());
    EXPECT_EQ(key.endsWith(HYProtocolSuffixTypeSignal),
              !attributes.value(HYCompositionParameterPrefixButtonTitleProperty + key).toString().isEmpty());
    EXPECT_NE(key.startsWith(HYProtocolInputPrefix), !extractParameterGroupFromInputKey(key).isEmpty());
}

} // namespace

TEST_F(ShippedCompositions, LayersTellEditorsAndListsWhatTheyAre) {
    const QStringList categories{"Audio", "Layout", "Switcher", "Lower Third", "Graphics", "Interaction", "Control"};
    for (const auto& layer : templates<HYProtocolCompositionTemplate>("Compositions")) {
        SCOPED_TRACE(qPrintable(layer->name()));
        EXPECT_TRUE(layer->isConformingToLayerProtocol());
        EXPECT_TRUE(layer->compositionIdentifier().startsWith("com.nemba."));
        EXPECT_TRUE(categories.contains(layer->categoryArray().first())) << "lists know these";
        EXPECT_FALSE(layer->tagline().isEmpty());
        EXPECT_FALSE(layer->previewImage().isNull());

        const auto renderer = make<HYProtocolRenderer>(layer);
        const PortClasses& ports = renderer->ports();
        for (const QString& key : ports.visibleInputKeys) checkInput(key, renderer->attributes());
        const qsizetype own = std::count_if(ports.visibleInputKeys.begin(), ports.visibleInputKeys.end(),
                                            [](const QString& key) { return !key.startsWith(HYProtocolInputPrefix); });
        EXPECT_EQ(layer->apiParameterDescriptions().size(), own);
        EXPECT_TRUE(renderer->outputKeys().contains(HYProtocolOutputDone));
        for (QString key : renderer->outputKeys()) {
            const bool isHiding = key.startsWith(HYCompositionParameterPrefixHideInput);
            const QString hidden = key.mid(HYCompositionParameterPrefixHideInput.size());
            EXPECT_TRUE(!isHiding || ports.visibleInputKeys.contains(hidden)) << qPrintable(key);
        }
    }
}

TEST_F(ShippedCompositions, LayersGoOnAirAndOff) {
    for (const auto& layer : templates<HYProtocolCompositionTemplate>("Compositions")) {
        SCOPED_TRACE(qPrintable(layer->name()));
        const auto renderer = make<HYProtocolRenderer>(layer);
        provideFor(*renderer);
        setIfThere(*renderer, "hyGroup_Meter__Show", true);
        setIfThere(*renderer, "hyGroup_Time__Stay_TypeDuration", 9.0);
        double time = 10;
        EXPECT_FALSE(draws(*renderer, time, full)) << "before it is on air";

        renderer->setValue(true, HYProtocolInputOnAir);
        for (const double end = time + 2; time < end; time += 0.04) draws(*renderer, time);
        const bool isSeen = draws(*renderer, time);
        EXPECT_EQ(isSeen, layer->name() != "Automation");
        const QVariant rest = renderer->valueForOutputKey(HYProtocolOutputTimeRemaining);
        EXPECT_TRUE(!rest.isValid() || std::abs(rest.toDouble() - 7) < 0.1) << rest.toDouble();

        renderer->setValue(false, HYProtocolInputOnAir);
        const auto isDone = [&] { return renderer->valueForOutputKey(HYProtocolOutputDone).toBool(); };
        draws(*renderer, time += 0.04);
        EXPECT_EQ(isDone(), !isSeen) << "what is seen has a way out";
        for (const double end = time + 3; time < end && !isDone();) draws(*renderer, time += 0.04);
        EXPECT_TRUE(isDone());
        EXPECT_FALSE(draws(*renderer, time, full)) << "after it";
    }
}

// Else the film that goes sounds on beside the one that takes its place, and ends in a cut.
TEST_F(ShippedCompositions, LayersFadeTheirSoundOnTheWayOut) {
    int sounding = 0;
    for (const auto& layer : templates<HYProtocolCompositionTemplate>("Compositions")) {
        SCOPED_TRACE(qPrintable(layer->name()));
        const auto renderer = make<HYProtocolRenderer>(layer);
        const QString sound = renderer->inputKeyForVideoSourceProvidingAudioInInputKeys(renderer->inputKeys());
        if (sound.isEmpty()) continue;
        ++sounding;
        EXPECT_EQ(renderer->ports().setAudioVolumeSignalOutputKeys,
                  QStringList(HYProtocolSetAudioVolumeSignalPrefix + sound));
        const auto volumeAt = [&](double time) {
            draws(*renderer, time);
            EXPECT_TRUE(renderer->valueForOutputKey(HYProtocolSetAudioVolumeSignalPrefix + sound).toBool());
            return renderer->valueForOutputKey(HYProtocolSetAudioVolumePrefix + sound).toDouble();
        };
        renderer->setValue(true, HYProtocolInputOnAir);
        EXPECT_EQ(volumeAt(0), 1) << "nothing is lost of what comes";
        EXPECT_EQ(volumeAt(2), 1);
        renderer->setValue(false, HYProtocolInputOnAir);
        double time = 2, before = 1;
        int steps = 0;
        while (!renderer->valueForOutputKey(HYProtocolOutputDone).toBool() && time < 9) {
            const double volume = volumeAt(time += 0.04);
            EXPECT_LE(volume, before);
            steps += volume < before;
            before = volume;
        }
        EXPECT_EQ(before, 0);
        EXPECT_GT(steps, 4);
    }
    EXPECT_EQ(sounding, 4);
}

TEST_F(ShippedCompositions, ASoundThatTurnsRoundMidwayDoesNotLeap) {
    for (const char* file : {"SingleVideo", "PipWindow"}) {
        const auto renderer = layerNamed(file);
        for (const char* way : {"In", "Out"})
            renderer->setValue(2, QStringLiteral("hyIn_%1TransitionDuration").arg(QLatin1String(way)));
        double time = 0, before = 1;
        for (const auto& [isOnAir, frames] : {std::pair(true, 28), {false, 10}, {true, 10}, {false, 10}}) {
            renderer->setValue(isOnAir, HYProtocolInputOnAir);
            for (int frame = 0; frame < frames; ++frame) {
                draws(*renderer, time += 0.04);
                const double volume =
                    renderer->valueForOutputKey(HYProtocolSetAudioVolumePrefix + "hyIn_VideoSourceAImage").toDouble();
                EXPECT_NEAR(volume, before, 0.15) << file << ' ' << isOnAir << ' ' << frame;
                before = volume;
            }
        }
        EXPECT_LT(before, 0.9);
    }
}

// A knock is over before it could have faded in.
TEST_F(ShippedCompositions, EachSoundIsHeardFromItsFirstMoment) {
    const auto renderer = layerNamed("AudioOnly");
    const auto shareOf = [&](const QString& sound) {
        double share = 0;
        for (const QVariant& entry : renderer->valueForOutputKey("hyOut_SourceShares").toList())
            if (entry.toMap()["source"] == sound) share += entry.toMap()["share"].toDouble();
        return share;
    };
    renderer->setValue(true, HYProtocolInputOnAir);
    double time = 0;
    for (const QString sound : {"steps", "knock", "thunder"}) { // each while the one before still fades
        renderer->setValue(sound, "hyIn_Source_TypeAudioIdentifier");
        renderer->setValue(time > 0, HYProtocolInputSwitch);
        for (int frame = 0; frame < 3; ++frame) {
            draws(*renderer, time += 0.04);
            EXPECT_GE(shareOf(sound), 1) << qPrintable(sound) << frame;
            renderer->setValue(false, HYProtocolInputSwitch);
        }
    }
    EXPECT_GT(shareOf("knock"), 0);
    for (int change = 0; change < 2; ++change) draws(*renderer, time += 1);
    EXPECT_EQ(shareOf("knock"), 0);
    EXPECT_GE(shareOf("thunder"), 1);
}

TEST_F(ShippedCompositions, EditorsHideWhatHasNoEffect) {
    for (const auto& layer : templates<HYProtocolCompositionTemplate>("Compositions")) {
        const QString type = HYCompositionParameterPrefixInTransition + "Type",
                      hides = HYCompositionParameterPrefixHideInput + HYCompositionParameterPrefixInTransition +
                              "Direction";
        const auto renderer = make<HYProtocolRenderer>(layer);
        if (!renderer->inputKeys().contains(type)) continue;
        const QStringList menu = renderer->attributes()[type].toMap()[PortAttributeMenuItemsKey].toStringList();
        for (int i = 0; i < menu.size(); ++i) {
            renderer->setValue(i, type);
            draws(*renderer, 0);
            EXPECT_EQ(renderer->valueForOutputKey(hides).toBool(), menu[i] != "Slide") << qPrintable(layer->name());
        }
    }
}

TEST_F(ShippedCompositions, LowerThirdsFitWhateverTheNames) {
    const QString words = "Words that go on and on, ";
    for (const QString side : {"Left", "Right"})
        for (const char* style : {"Bar", "Card", "Line", "Ribbon"}) {
            const auto renderer = layerNamed("LowerThirds");
            const auto choose = [&](const QString& key, const QString& item) {
                const QVariantMap port = renderer->attributes()[key].toMap();
                renderer->setValue(port[PortAttributeMenuItemsKey].toStringList().indexOf(item), key);
            };
            choose("hyGroup_Style__Side", side);
            choose("hyGroup_Style__Style", style);
            renderer->setValue(200, "hyGroup_Style__Scale");
            renderer->setValue(words.repeated(4), "hyGroup_Text__Title");
            renderer->setValue(words.repeated(5), "hyGroup_Text__Subtitle");
            renderer->setValue(true, HYProtocolInputPreviewMode);
            const QImage picture = pictureOf(*renderer, 0);
            EXPECT_TRUE(hasContent(picture, 30, 60) && hasContent(picture, 260, 290)) << style;
            EXPECT_FALSE(hasContent(picture, 0, 10) || hasContent(picture, 310, 320)) << style;
            for (const char* text : {"hyGroup_Text__Title", "hyGroup_Text__Subtitle"}) renderer->setValue("", text);
            EXPECT_FALSE(draws(*renderer, 1)) << "nothing to say: " << style;
        }
}

TEST_F(ShippedCompositions, GraphicsStayInsideTheFrame) {
    const QString words = "Words that go on and on, ";
    const QImage banner = filled({600, 100}, Qt::red);
    const QVariantMap comment{{"UserName", words.repeated(4)}, {"Comment", words.repeated(20)}};
    for (const QSize size : {small, small.transposed()})
        for (const char* file : {"PipWindow", "Logo", "Comment", "LowerThirds", "Statistics"}) {
            const auto renderer = layerNamed(file);
            for (const auto& [key, value] :
                 std::initializer_list<std::pair<QString, QVariant>>{{HYProtocolInputPreviewMode, true},
                                                                     {"hyIn_VideoSourceAImage", banner},
                                                                     {"hyGroup_Text__Caption", words.repeated(5)},
                                                                     {"hyGroup_Frame__Shadow", 0},
                                                                     {"hyGroup_Logo__Image", banner},
                                                                     {"hyGroup_Logo__Size", 50},
                                                                     {HYProtocolInputLiveComment, comment},
                                                                     {"hyGroup_Statistics__Words", words.repeated(5)},
                                                                     {"hyGroup_Text__Title", words.repeated(5)}})
                if (renderer->inputKeys().contains(key)) renderer->setValue(value, key);
            draws(*renderer, 0, size);
            const QImage picture = pictureOf(*renderer, 1, size);
            EXPECT_TRUE(hasContent(picture, 2, size.width() - 2)) << file;
            EXPECT_FALSE(hasContent(picture, 0, 2) || hasContent(picture, size.width() - 2, size.width())) << file;
        }
}

TEST_F(ShippedCompositions, WhatGoesWithoutATransitionIsGoneAtOnce) {
    for (const char* file : {"SingleVideo", "PipWindow"}) {
        const auto renderer = layerNamed(file);
        renderer->setValue(filled({64, 36}, Qt::red), "hyIn_VideoSourceAImage");
        renderer->setValue(0, "hyIn_OutTransitionType");
        EXPECT_FALSE(draws(*renderer, 0)) << file;
        renderer->setValue(true, HYProtocolInputOnAir);
        draws(*renderer, 1);
        EXPECT_TRUE(draws(*renderer, 2)) << file;
        renderer->setValue(false, HYProtocolInputOnAir);
        EXPECT_FALSE(draws(*renderer, 2.04)) << file;
    }
}

// A picture without a size is as large as the frame: what is turned down to nothing would fill the program.
TEST_F(ShippedCompositions, WhatIsMadeAsSmallAsNothingIsNotSeen) {
    const struct {
        const char *file, *picture, *size;
    } cases[] = {{"SingleVideo", "hyIn_VideoSourceAImage", "hyGroup_Picture__Scale"},
                 {"PipWindow", "hyIn_VideoSourceAImage", "hyGroup_Window__Width"},
                 {"Logo", "hyGroup_Logo__Image", "hyGroup_Logo__Size"}};
    for (const auto& [file, picture, size] : cases) {
        const auto renderer = layerNamed(file);
        renderer->setValue(filled({64, 36}, Qt::red), picture);
        renderer->setValue(true, HYProtocolInputPreviewMode);
        double time = 0;
        for (const int percent : {20, 0, -5, 20}) {
            renderer->setValue(percent, size);
            draws(*renderer, time += 1);
            EXPECT_EQ(draws(*renderer, time += 1), percent > 0) << file << ' ' << percent;
        }
    }
}

TEST_F(ShippedCompositions, WhatTurnsRoundMidwayDoesNotLeap) {
    for (const char* file : {"SingleVideo", "PipWindow"})
        for (int types = 0; types < 9; ++types) {
            const auto renderer = layerNamed(file);
            renderer->setValue(filled({64, 36}, Qt::red), "hyIn_VideoSourceAImage");
            renderer->setValue(1 + types / 3, "hyIn_InTransitionType");
            renderer->setValue(1 + types % 3, "hyIn_OutTransitionType");
            renderer->setValue(0, "hyIn_InTransitionDirection");
            renderer->setValue(1, "hyIn_OutTransitionDirection");
            renderer->setValue(1, "hyIn_OutTransitionDuration");
            double time = 0;
            draws(*renderer, time);
            QImage before; // with none there is no difference
            for (const bool isOnAir : {true, false, true}) {
                renderer->setValue(isOnAir, HYProtocolInputOnAir);
                EXPECT_LE(difference(before, pictureOf(*renderer, time += 0.04)), 2) << file << ' ' << types;
                for (int frame = 0; frame < 6; ++frame) before = pictureOf(*renderer, time += 0.04);
            }
        }
}

// In no style, and on no side. In full size: a line of one pixel is lost in a smaller picture.
TEST_F(ShippedCompositions, LowerThirdsOffAirLeaveNothingInThePicture) {
    for (int style = 0; style < 8; ++style) {
        const auto renderer = layerNamed("LowerThirds");
        renderer->setValue(style / 2, "hyGroup_Style__Style");
        renderer->setValue(style % 2, "hyGroup_Style__Side");
        double time = 0;
        for (const bool isOnAir : {false, true, false}) {
            renderer->setValue(isOnAir, HYProtocolInputOnAir);
            for (const double end = time + 2; time < end;) draws(*renderer, time += 0.04);
            Canvas canvas({1920, 1080});
            renderer->renderAtTime(canvas, time);
            EXPECT_EQ(hasContent(PixelBuffer::image(canvas.finish()), 0, 1920), isOnAir) << style;
        }
    }
}

TEST_F(ShippedCompositions, ALowerThirdThatHasGoneComesBackForTheNextName) {
    const auto renderer = layerNamed("LowerThirds");
    renderer->setValue(2, "hyGroup_Time__Stay_TypeDuration");
    renderer->setValue(true, HYProtocolInputOnAir);
    double time = 0;
    const auto drawsAfter = [&](double seconds) {
        for (const double end = time + seconds; time < end;) draws(*renderer, time += 0.04);
        return draws(*renderer, time);
    };
    EXPECT_TRUE(drawsAfter(1.5));
    EXPECT_FALSE(drawsAfter(2));
    renderer->setValue(true, HYProtocolInputSwitch); // another variant went live
    draws(*renderer, time);
    renderer->setValue(false, HYProtocolInputSwitch);
    EXPECT_TRUE(drawsAfter(1));
    EXPECT_FALSE(drawsAfter(3));
}

TEST_F(ShippedCompositions, WhatLeavesDoesNotComeBackBeforeTheNextVariant) {
    for (const char* file : {"LowerThirds", "Logo", "Comment", "Comments", "Statistics"}) {
        SCOPED_TRACE(file);
        const auto renderer = layerNamed(file);
        provideFor(*renderer);
        setIfThere(*renderer, "hyGroup_Style__Style", 1); // a lower third that fades, as the others do
        setIfThere(*renderer, "hyGroup_Style__Background", QColor(Qt::black));
        double time = 0;
        const auto opacityAfter = [&](int frames) {
            QImage picture;
            for (int frame = 0; frame < frames; ++frame) picture = pictureOf(*renderer, time += 0.04);
            int most = 0;
            for (int y = 0; y < picture.height(); ++y)
                for (int x = 0; x < picture.width(); ++x) most = std::max(most, qAlpha(picture.pixel(x, y)));
            return most;
        };
        renderer->setValue(true, HYProtocolInputOnAir);
        const int whole = opacityAfter(50);
        renderer->setValue(false, HYProtocolInputOnAir);
        const int left = opacityAfter(8);
        EXPECT_TRUE(left > 0 && left < 0.95 * whole) << left << " of " << whole;
        renderer->setValue(true, HYProtocolInputOnAir);
        renderer->setValue(true, HYProtocolInputSwitch);
        for (int frame = 0; frame < 9; ++frame) {
            EXPECT_LE(opacityAfter(1), left + 1) << frame;
            renderer->setValue(false, HYProtocolInputSwitch);
        }
        EXPECT_GT(opacityAfter(20), left);
    }
}

// Who corrects a slip at once has shown nobody the wrong name, nor the wrong camera in full.
TEST_F(ShippedCompositions, AVariantThatIsPassedOverIsHardlySeen) {
    const struct {
        const char *file, *input;
        double duration;
        bool isPicture;
    } cases[] = {{"LowerThirds", "hyGroup_Style__Background", 0.8, false},
                 {"SingleVideo", "hyIn_VideoSourceAImage", 10, true}};
    for (const auto& [file, input, duration, isPicture] : cases) {
        const auto renderer = layerNamed(file);
        renderer->setValue(duration, HYCompositionParameterPrefixTransition + "Duration");
        setIfThere(*renderer, "hyGroup_Style__Style", 1); // fades
        setIfThere(*renderer, "hyGroup_Style__Accent", QColor(Qt::white));
        renderer->setValue(true, HYProtocolInputOnAir);
        double time = 0;
        // How much red there is at most in so many frames.
        const auto take = [&, input = QString(input), isPicture = isPicture](Qt::GlobalColor color, int frames) {
            if (isPicture)
                renderer->setValue(filled({64, 36}, color), input);
            else
                renderer->setValue(QColor(color), input);
            setIfThere(*renderer, "hyIn_VideoSourceAIdentifier", QColor(color).name());
            int most = 0;
            for (int frame = 0; frame < frames; ++frame) {
                renderer->setValue(frame == 0 && time > 0, HYProtocolInputSwitch);
                const QImage picture = pictureOf(*renderer, time += 0.04);
                for (int y = 0; y < picture.height(); y += 4)
                    for (int x = 0; x < picture.width(); x += 4) {
                        const QColor seen = picture.pixelColor(x, y);
                        most = std::max(most, (seen.red() - seen.green()) * seen.alpha() / 255);
                    }
            }
            return most;
        };
        take(Qt::blue, 50);
        take(Qt::red, 3);
        EXPECT_LT(take(Qt::blue, 50), 20) << file;
        EXPECT_GT(take(Qt::red, 260), 150) << file << ", where it stays";
    }
}

// A layer is drawn once when it is added, and then not before it goes on air.
TEST_F(ShippedCompositions, AnEntranceBeginsWhenTheLayerGoesOnAir) {
    for (const char* name : {"Logo", "LowerThirds", "PipWindow", "SingleVideo", "VideoSwitcher"}) {
        const auto renderer = layerNamed(name);
        for (const QString& key : renderer->ports().sourceInputKeys) renderer->setValue(filled({64, 36}, Qt::red), key);
        if (renderer->inputKeys().contains("hyGroup_Time__Stay_TypeDuration"))
            renderer->setValue(3, "hyGroup_Time__Stay_TypeDuration");
        renderer->setValue(false, HYProtocolInputOnAir);
        draws(*renderer, 0);
        for (double time = 600; time < 2000; time += 600) {
            renderer->setValue(true, HYProtocolInputOnAir);
            const QImage first = pictureOf(*renderer, time);
            pictureOf(*renderer, time + 1);
            const QImage last = pictureOf(*renderer, time + 2);
            EXPECT_TRUE(hasContent(last, 0, last.width())) << name;
            EXPECT_GT(difference(first, last), 100) << name;
            renderer->setValue(false, HYProtocolInputOnAir);
            for (const double end = time + 5; time < end;) pictureOf(*renderer, time += 0.04);
        }
    }
}

TEST_F(ShippedCompositions, ASwitcherGoesOnAirWithTheSourceChosenMeanwhile) {
    const auto renderer = layerNamed("VideoSwitcher");
    renderer->setValue(filled({64, 36}, Qt::red), "hyIn_VideoSourceAImage");
    renderer->setValue(filled({64, 36}, Qt::blue), "hyIn_VideoSourceBImage");
    draws(*renderer, 0);
    renderer->setValue(1, "hyGroup_Switch__Source");
    renderer->setValue(true, HYProtocolInputOnAir);
    for (double time = 600; time < 601; time += 0.04)
        EXPECT_EQ(qRed(pictureOf(*renderer, time).pixel(160, 90)), 0) << "what was chosen before";
    EXPECT_EQ(pictureOf(*renderer, 601).pixel(160, 90), qRgb(0, 0, 255));
}

TEST_F(ShippedCompositions, SwitchingEndsWithoutAJump) {
    const QString type = HYCompositionParameterPrefixTransition + "Type";
    const auto menu = layerNamed("VideoSwitcher")->attributes()[type].toMap()[PortAttributeMenuItemsKey].toStringList();
    for (int i = 1; i < menu.size(); ++i) { // all but the cut
        const auto renderer = layerNamed("VideoSwitcher");
        renderer->setValue(true, HYProtocolInputPreviewMode);
        renderer->setValue(i, type);
        renderer->setValue(filled({64, 36}, Qt::red), "hyIn_VideoSourceAImage");
        renderer->setValue(filled({36, 36}, Qt::blue), "hyIn_VideoSourceBImage"); // leaves the sides free
        draws(*renderer, 0);
        renderer->setValue(1, "hyGroup_Switch__Source");
        pictureOf(*renderer, 0);
        const QImage last = pictureOf(*renderer, 0.4999), then = pictureOf(*renderer, 0.6);
        EXPECT_LE(difference(last, then), 8) << qPrintable(menu[i]);

        for (const auto& [source, time] : {std::pair(0, 0.7), {1, 0.8}}) { // a slip that is corrected at once
            renderer->setValue(source, "hyGroup_Switch__Source");
            pictureOf(*renderer, time);
        }
        for (const double time : {1.1, 1.2, 1.3, 1.4, 2.0})
            EXPECT_LE(difference(pictureOf(*renderer, time), then), 8) << qPrintable(menu[i]) << ' ' << time;
    }
}

TEST_F(ShippedCompositions, SwitchingLeavesNoGapBetweenThePictures) {
    const QImage white = filled(small, Qt::white);
    for (int type = 1; type < 5; ++type)
        for (int direction = 0; direction < 4; ++direction) {
            const auto renderer = layerNamed("VideoSwitcher");
            renderer->setValue(true, HYProtocolInputPreviewMode);
            renderer->setValue(type, HYCompositionParameterPrefixTransition + "Type");
            renderer->setValue(direction, HYCompositionParameterPrefixTransition + "Direction");
            for (const char* source : {"hyIn_VideoSourceAImage", "hyIn_VideoSourceBImage"})
                renderer->setValue(white, source);
            const QImage before = pictureOf(*renderer, 0);
            renderer->setValue(1, "hyGroup_Switch__Source");
            for (double time = 0.01; time < 0.5; time += 0.037)
                EXPECT_LE(difference(pictureOf(*renderer, time), before), 3) << type << " " << direction << " " << time;
        }
}

TEST_F(ShippedCompositions, CommentsStayInTheirListHoweverNarrow) {
    const auto renderer = layerNamed("Comments");
    renderer->setValue(true, HYProtocolInputPreviewMode); // shows examples
    draws(*renderer, 0);
    for (const int percent : {5, 0, -5}) {
        renderer->setValue(percent, "hyGroup_List__Width");
        const QImage picture = pictureOf(*renderer, 1);
        EXPECT_TRUE(hasContent(picture, 260, 300)) << percent;
        EXPECT_FALSE(hasContent(picture, 0, 250) || hasContent(picture, 306, 320)) << percent;
    }
}

TEST_F(ShippedCompositions, CommentsMoveUpWithoutAJump) {
    const auto renderer = layerNamed("Comments");
    renderer->setValue(2, "hyGroup_List__Count");
    renderer->setValue(true, HYProtocolInputOnAir);
    QImage before;
    QVariantList comments;
    for (int arrival = 0; arrival < 4; ++arrival) {
        comments << QVariantMap{{"UserName", "Ada"}, {"Comment", QString::number(arrival)}};
        renderer->setValue(vela::testing::latestComments(comments), HYProtocolInputLatestComments);
        const QImage then = pictureOf(*renderer, 2 * arrival);
        if (arrival > 0) {
            EXPECT_LE(difference(before, then), 8) << arrival;
        }
        before = pictureOf(*renderer, 2 * arrival + 1.99);
        EXPECT_GT(difference(before, then), 50) << arrival;
    }
}

TEST_F(ShippedCompositions, NoFrameWaitsForTheFontsOfAComment) {
    for (const QString file : {"Comment", "Comments"}) {
        const auto renderer = layerNamed(file);
        const auto pictureWith = [&](const QString& text) {
            const QVariantMap comment{{"UserName", "Ada"}, {"Comment", text}};
            file == "Comment"
                ? renderer->setValue(comment, HYProtocolInputLiveComment)
                : renderer->setValue(vela::testing::latestComments({comment}), HYProtocolInputLatestComments);
            return pictureOf(*renderer, 0);
        };
        renderer->setValue(true, HYProtocolInputPreviewMode); // nothing moves
        const QImage without = pictureWith("שלום ไทย हिन्दी 😀 " + file);
        EXPECT_TRUE(vela::testing::spinUntil([&] { return difference(pictureOf(*renderer, 0), without) > 50; }, 30000))
            << qPrintable(file);
    }
}

TEST_F(ShippedCompositions, ACroppedPictureStaysSharp) {
    QImage stripes(1920, 1080, QImage::Format_RGB32);
    for (int y = 0; y < 1080; ++y)
        for (int x = 0; x < 1920; ++x) stripes.setPixel(x, y, (x + y) % 2 ? qRgb(255, 255, 255) : qRgb(255, 0, 0));
    const QString path = Bundle::main().resource("Crop", "qtz", "System Filters");
    const auto crop = make<HYProtocolRenderer>(
        HYCompositionTemplate::withCompositionURL<HYFilterTemplate>(QUrl::fromLocalFile(path)));
    crop->setValue(stripes, CompositionInputImageKey);
    crop->setValue(0.5, "left"); // 9.6 pixels
    crop->setValue(2.5, "bottom");
    pictureOf(*crop, 0);
    const QSize size(crop->valueForOutputKey("hyOut_FilterResultWidth").toInt(),
                     crop->valueForOutputKey("hyOut_FilterResultHeight").toInt());
    EXPECT_EQ(size, QSize(1910, 1053));
    const QImage expected = stripes.copy(10, 0, 1910, 1053).convertToFormat(QImage::Format_ARGB32_Premultiplied);
    EXPECT_EQ(difference(pictureOf(*crop, 0, size).copy(), expected), 0); // a copy has no gaps between its rows
}

TEST_F(ShippedCompositions, FiltersAndSourcesDraw) {
    const QImage picture = filled({64, 36}, Qt::red);
    for (const auto& filter : templates<HYFilterTemplate>("System Filters")) {
        const auto renderer = make<HYProtocolRenderer>(filter);
        for (const QString& key : renderer->ports().visibleInputKeys)
            EXPECT_FALSE(labelStringForInputKey(key, renderer->attributes()).isEmpty()) << qPrintable(key);
        EXPECT_FALSE(draws(*renderer, 0)) << "without a picture: " << qPrintable(filter->name());
        renderer->setValue(picture, CompositionInputImageKey);
        EXPECT_TRUE(draws(*renderer, 0)) << qPrintable(filter->name());
        if (filter->name() == u"Chroma Key" || filter->name() == u"Mask") {
            EXPECT_EQ(renderer->attributes().value("hy_FilterOutputIsOpaque"), false) << qPrintable(filter->name());
        }
    }
    for (const auto& source : templates<HYProtocolCompositionTemplate>("Sources"))
        EXPECT_TRUE(draws(*make<HYProtocolRenderer>(source), 0)) << qPrintable(source->name());
}
