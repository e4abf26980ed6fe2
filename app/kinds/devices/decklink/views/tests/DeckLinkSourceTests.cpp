#include "app/base/shell/events/Troubles.h"
#include "app/core/sources/templates/UnavailableTemplates.h"
#include "app/kinds/devices/decklink/HYAlphaCompositingShader.h"
#include "app/kinds/devices/decklink/HYDeviceDualVideoInputSource.h"
#include "app/kinds/devices/tests/DevicesTest.h"
#include "platform/ui/Alert.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"
#include "platform/vendors/decklink/SimulatedDeckLink.h"

#include <QLabel>

namespace vela::testing {
namespace {

// Every pixel and every frame differs; the key passes through all levels, legal or not.
PixelBufferRef pattern(QSize size, int seed) {
    const auto picture = PixelBuffer::create(size, PixelFormat::UYVY);
    for (int y = 0; y < size.height(); ++y)
        for (int byte = 0; byte < 2 * size.width(); ++byte)
            picture->row(y)[byte] = uint8_t(byte / 2 * 3 + byte % 4 * 50 + y * 7 + seed * 31);
    return picture;
}

// Against the standard's formulas in floating point. Alpha must be exact, a colour may be off by rounding twice.
int wrongPixels(const PixelBuffer& result, const PixelBuffer& key, const PixelBuffer& fill, bool isInverted,
                bool isMultiplied) {
    int wrong = 0;
    for (int y = 0; y < key.height(); ++y)
        for (int x = 0; x < key.width(); ++x) {
            const double level = std::clamp((key.row(y)[2 * x + 1] - 16) / 219.0, 0.0, 1.0);
            const double alpha = isInverted ? 1 - level : level;
            const int column = x * fill.width() / key.width();
            const uint8_t* row = fill.row(y * fill.height() / key.height());
            const double luma = (row[2 * column + 1] - 16) / 219.0;
            const double u = (row[column / 2 * 4] - 128) / 224.0, v = (row[column / 2 * 4 + 2] - 128) / 224.0;
            const double colors[] = {luma + 1.772 * u, luma - 0.344136 * u - 0.714136 * v, luma + 1.402 * v};
            const uint8_t* pixel = result.row(y) + 4 * x;
            bool isRight = std::abs(pixel[3] - 255 * alpha) <= 0.501;
            for (int index : {0, 1, 2}) {
                const double color = std::clamp(colors[index], 0.0, 1.0);
                isRight &= std::abs(pixel[index] - 255 * (isMultiplied ? alpha * color : std::min(alpha, color))) < 1.6;
            }
            wrong += !isRight;
        }
    return wrong;
}

class DeckLinkSources : public DevicesTest {
protected:
    DeckLinkSources() { launchWith(driver); }
    ~DeckLinkSources() override { DeckLinkDriver::setShared(nullptr); }

    void launchWith(const std::shared_ptr<DeckLinkDriver>& installed) {
        DeckLinkDriver::setShared(installed);
        HYDeviceManager::setSharedDeviceManager(registry = make<HYDeviceManager>(QStringList{
                                                    "NMMAVCaptureDeviceManager", "NMMDeckLinkCaptureDeviceManager"}));
    }
    Ref<SimulatedDeckLinkCard> plugCard(const QString& name, int identifier) {
        const auto card = driver->plugIn(name, identifier);
        EXPECT_TRUE(comesToBe(QString::number(identifier), true));
        return card;
    }
    Ref<HYDeviceDualVideoInputSource> addKeyAndFill(const QString& fill) {
        const auto source =
            inserted<HYDeviceDualVideoInputSource>(fromTemplate("HYDualVideoInputDeviceSourceTemplate", 1));
        source->updateWithAPIData({{"fill-video-device-name", fill}});
        source->activateForRenderingTarget(HYRenderingTargetProgram);
        return source;
    }
    static void feed(const Ref<SimulatedDeckLinkCard>& card, const PixelBufferRef& picture, double hostSeconds) {
        card->feed(SampleBuffer::video(picture, {{}, MediaTime::fromSeconds(hostSeconds, 1000000)}));
    }
    static void choose(const Ref<ViewController>& pane, const QString& name, const QString& title) {
        auto* menu = pane->view()->findChild<PopUpButton*>(name);
        ASSERT_TRUE(menu && menu->findText(title) >= 0) << qPrintable(title);
        menu->setCurrentText(title);
        Q_EMIT menu->activated(menu->currentIndex());
        if (const QString gallery = qEnvironmentVariable("VELA_GALLERY"); !gallery.isEmpty())
            pane->view()->grab().save(gallery + '/' + name.chopped(1) + ".png");
    }

    const std::shared_ptr<SimulatedDeckLink> driver = std::make_shared<SimulatedDeckLink>();
};

TEST(KeyAndFill, PairsOnlyEqualTimesAndEachOnce) {
    const struct {
        const char *arrivals, *pairs;
    } cases[] = {
        {"f1 k1 k2 f2", "12"},         {"k1 f1 f1 k2", "1"}, {"k1 k2 k3 f1 k4 f2 k5 f3", "123"}, // two frames late
        {"k1 k2 k3 k4 f1 f2 f3", "3"},                                                           // three
        {"k3 k4 f4 f3", "4"},          {"k1 f2 k3 f4", ""}};
    for (const auto& [arrivals, pairs] : cases) {
        KeyFillPairing pairing;
        std::string found;
        for (const QString& arrival : QString(arrivals).split(' ')) {
            const int time = arrival[1].digitValue();
            const bool isKey = arrival[0] == 'k';
            const auto pair = pairing.add(isKey ? KeyFillPairing::Key : KeyFillPairing::Fill, {time, 25},
                                          pattern({2, time + 10 * isKey}, 0));
            if (!pair) continue;
            EXPECT_EQ(pair->key->height(), pair->fill->height() + 10);
            found += std::to_string(pair->fill->height());
        }
        EXPECT_EQ(found, pairs) << arrivals;
    }
}

TEST(KeyAndFill, StretchesTheFillAndRefusesOtherFormats) {
    const auto key = pattern({260, 70}, 1), fill = pattern({130, 35}, 2);
    const auto result = HYAlphaCompositingShader(*key, *fill, false, false);
    ASSERT_EQ(result->size(), key->size());
    EXPECT_EQ(wrongPixels(*result, *key, *fill, false, false), 0);
    EXPECT_FALSE(HYAlphaCompositingShader(*key, *result, false, false));
}

TEST_F(DeckLinkSources, KeyAndFillSaysWhenItsInputsCannotBePaired) {
    plugCamera("key");
    plugCamera("fill");
    const auto source = addKeyAndFill("fill");
    EXPECT_EQ(source->statusText(), "Needs two inputs of DeckLink cards");
}

TEST_F(DeckLinkSources, KeyAndFillArePairedByTimeAndRightInEveryPixel) {
    const auto keyCard = plugCard("Key", 1), fillCard = plugCard("Fill", 2);
    const auto source = addKeyAndFill("Fill");
    ASSERT_TRUE(eventually([&] { return keyCard->captureSettings() && fillCard->captureSettings(); }));
    EXPECT_TRUE(eventually(
        [&] { return fillCard->captureSettings().value_or(DeckLinkCaptureSettings()).captureGroupID == 1234; }));

    // The beat lies halfway between two whole frames, and the inputs on either side of that.
    const QSize size(322, 70);
    const double period = deckLinkFrameRate(*keyCard->captureSettings()->videoFormat)->seconds();
    const auto feedKey = [&](int frame) { feed(keyCard, pattern(size, frame), (frame + 0.48) * period); };
    const auto feedFill = [&](int frame) { feed(fillCard, pattern(size, -frame), (frame + 0.53) * period); };
    int frame = 1000;
    ASSERT_TRUE(eventually([&] { return feedKey(++frame), feedFill(frame), source->statusText() == "Synchronized"; }));
    for (const auto& input : registry->videoDevices()) input->startDeviceIfNecessary(); // waits for its queue

    feedKey(++frame);
    for (const int last = frame + 6; frame < last; ++frame) { // the fill comes a frame after its key
        const bool isInverted = frame % 2, multipliesFill = frame / 2 % 2;
        source->invertKeyMatte = isInverted;
        source->multipliesFill = multipliesFill;
        const auto before = source->unfilteredVideoFrame();
        feedKey(frame + 1);
        feedFill(frame);
        ASSERT_TRUE(eventually([&] { return source->unfilteredVideoFrame() != before; }));
        const auto joined = source->unfilteredVideoFrame()->imageBuffer();
        EXPECT_FALSE(joined->attachments.opaque);
        EXPECT_EQ(wrongPixels(*joined, *pattern(size, frame), *pattern(size, -frame), isInverted, multipliesFill), 0)
            << frame;
    }

    driver->unplug(fillCard);
    EXPECT_TRUE(eventually(
        [&] { return source->isMissing() && !source->troubles->isEmpty() && !source->unfilteredVideoFrame(); }));
    const auto returned = plugCard("Fill", 2);
    EXPECT_TRUE(eventually([&] {
        feedKey(++frame);
        feed(returned, pattern(size, 0), (frame + 0.5) * period);
        return source->unfilteredVideoFrame() != nullptr;
    }));
    source->deactivateForRenderingTarget(HYRenderingTargetProgram);
    EXPECT_TRUE(eventually([&] { return !returned->captureSettings(); }));
    EXPECT_TRUE(eventually([&] { return keyCard->captureSettings().has_value(); })); // for its sound
    step([&] { source->audioDeviceChoice = QVariantMap(); });
    EXPECT_TRUE(eventually([&] { return !keyCard->captureSettings(); }));
}

TEST_F(DeckLinkSources, TwoPlainCamerasAreStartedToo) {
    const auto key = plugCamera("key"), fill = plugCamera("fill"), other = plugCamera("other");
    const auto source = addKeyAndFill("fill");
    EXPECT_TRUE(eventually([&] { return key->isRunning() && fill->isRunning(); }));
    const auto pane = viewFor(source);
    choose(pane, "changeSecondVideoDevice:", "other");
    EXPECT_TRUE(eventually([&] { return key->isRunning() && other->isRunning() && !fill->isRunning(); }));
}

TEST_F(DeckLinkSources, AnInputFollowsItsPaneAndRecoversFromAFault) {
    const auto card = driver->plugIn("Card", 2147483649);
    ASSERT_TRUE(comesToBe("-2147483647", true));
    card->fault = "The card is busy.";
    const auto source = inserted<HYDeviceVideoSource>(fromTemplate("HYBMDVideoDeviceSourceTemplate", 1));
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    ASSERT_TRUE(eventually([&] { return !source->troubles->isEmpty(); }));

    const auto input = source->videoDevice->captureDevice();
    choose(viewFor(input, deviceSettingsRole(MediaType::Video)), "changeVideoFormat:", "1080i50");
    choose(viewFor(input, deviceSettingsRole(MediaType::Audio)), "changeAudioFormat:", "48 kHz, 16 bit, 8 channels");
    card->fault = QString();
    EXPECT_TRUE(eventually([&] {
        return feed(card, pattern({64, 36}, 0), 1), source->videoFrame() && source->troubles->isEmpty();
    }));
    choose(viewFor(input, deviceSettingsRole(MediaType::Video)), "changeVideoConnection:", "HDMI");
    EXPECT_TRUE(eventually(
        [&] { return card->captureSettings().value_or(DeckLinkCaptureSettings()).videoConnection == "HDMI"; }));
    EXPECT_EQ(input->audioChannels().size(), 8);

    const QVariantMap stored = UserDefaults::standard().value("HYDeviceDefaults").toMap()["-2147483647"].toMap();
    EXPECT_EQ(stored[HYDeviceSettingsKey].toMap(),
              (QVariantMap{{"videoConnection", "HDMI"},
                           {"videoFormatIdentifier", "video 1920x1080i 1/25 2vuy"},
                           {"audioConnection", "Embedded"},
                           {"audioFormatIdentifier", "audio 48000 lpcm:12 16:8"}}));
    input->loadSettings({{"videoFormatIdentifier", "video 1x1 1/1 2vuy"}, {"videoConnection", 7}});
    EXPECT_EQ(input->saveSettings(), stored[HYDeviceSettingsKey].toMap());
}

TEST_F(DeckLinkSources, WithoutAUsableDriverAShowKeepsItsSettings) {
    plugCard("Key", 1);
    plugCard("Fill", 2);
    const auto source = addKeyAndFill("Fill");
    source->invertKeyMatte = true;
    source->secondVideoDevice->captureDevice()->loadSettings({{"videoFormatIdentifier", "video 1280x720 1/50 2vuy"}});
    const QVariantMap record = source->dictionaryRepresentation();

    QString told;
    Alert::setAnswerer([&](Alert& alert) { return told = alert.informativeText, Alert::FirstButton; });
    const auto outdated = std::make_shared<SimulatedDeckLink>("10.9.0");
    outdated->plugIn("Key", 1);
    launchWith(outdated);
    EXPECT_TRUE(eventually([&] { return told.contains("version 10.9.0 but velaCast requires version 10.11.2"); }));
    Alert::setAnswerer({});
    EXPECT_EQ(unavailableReasonForTemplate("HYBMDVideoDeviceSourceTemplate"), "DeckLink drivers are outdated");

    const auto restored = restore<HYDeviceDualVideoInputSource>(record, "restored");
    EXPECT_TRUE(restored->isMissing());
    for (const char* key : {"videoDevice", "secondVideoDevice", "invertKeyMatte"})
        EXPECT_EQ(restored->dictionaryRepresentation()[key], record[key]) << key;

    const auto pane = viewFor(restored);
    const auto* reason = pane->view()->findChild<QLabel*>("message");
    EXPECT_TRUE(eventually([&] { return reason->isVisibleTo(pane->view()); }));
    EXPECT_EQ(reason->text(), "DeckLink drivers are outdated");
}

TEST_F(DeckLinkSources, ACardThatComesLateGivesAShowTheInputsThatItNames) {
    const auto stored = [](const char* identifier) {
        return QVariantMap{{"uniqueID", identifier}, {"modelUniqueID", "Simulated card"}};
    };
    const auto source = restore<HYDeviceDualVideoInputSource>(
        {{"videoDevice", stored("3")}, {"secondVideoDevice", stored("4")}}, "restored");
    const auto withCard = std::make_shared<SimulatedDeckLink>();
    for (const int input : {1, 2, 3, 4}) withCard->plugIn(QString::number(input), input);
    DeckLinkDriver::setShared(withCard);
    for (const char* input : {"1", "2", "3", "4"}) ASSERT_TRUE(comesToBe(input, true));
    EXPECT_EQ(source->videoDevice->deviceIdentifier(), "3");
    EXPECT_EQ(source->secondVideoDevice->deviceIdentifier(), "4");
}

} // namespace
} // namespace vela::testing
