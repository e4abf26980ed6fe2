#include "../../../../../core/document/tests/DocumentTest.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/kinds/writers/playout/HYPlayoutWriterOutputDestination.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "libs/mediawriters/decklink/NMMOBDDLWriter.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"
#include "platform/vendors/decklink/DeckLinkDeviceBrowser.h"
#include "platform/vendors/decklink/SimulatedDeckLink.h"

namespace vela::testing {
namespace {

struct Playout : DocumentTest {
    const std::shared_ptr<SimulatedDeckLink> driver = std::make_shared<SimulatedDeckLink>();
    DeckLinkDeviceBrowser& browser = DeckLinkDeviceBrowser::sharedRecordBrowser();
    Ref<SimulatedDeckLinkCard> card = driver->plugIn("Studio card", 0, 5);
    Ref<NMMOBDDLWriter> writer;
    QList<SampleBufferRef> pictures, sounds;

    void SetUp() override {
        HYTheme::sharedTheme().applyToApplication();
        DocumentTest::SetUp();
        DeckLinkDriver::setShared(driver);
        browser.refresh();
    }
    void TearDown() override {
        DocumentTest::TearDown();
        EXPECT_TRUE(HYOutputDispatcher::waitUntilAllWritersAreClosed(Seconds(60)));
        DeckLinkDriver::setShared(nullptr);
        browser.refresh();
        endTurn();
    }
    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 60000); }
    void collect() {
        for (const auto& sample : card->takeScheduled()) (sample->image ? pictures : sounds).append(sample);
    }

    // In PAL, on a card whose clock stands at one second.
    void startWriter(const QString& keying) {
        const auto device = browser.connectedDevices()[0];
        const FormatRef video = device->card.playbackVideoFormatDescriptions.last();
        const FormatRef audio = device->card.playbackAudioFormatDescriptions[2];
        writer = nullptr;
        pictures.clear();
        ASSERT_TRUE(device->setPlaybackActiveVideoFormatDescription(video) &&
                    device->setPlaybackActiveAudioFormatDescription(audio) &&
                    device->setPlaybackActiveKeyingMode(keying, 1));
        card->outputTime = 1.0;
        writer = make<NMMOBDDLWriter>(device);
        writer->setDoScheduledPlayback(true);
        writer->setVideoFormatDescription(video);
        writer->setAudioFormatDescription(audio);
        std::promise<bool> started;
        writer->startWithCompletionHandler([&](const Result<void>& result) { started.set_value(bool(result)); });
        ASSERT_TRUE(started.get_future().get());
    }
    void append(QRgb color, const MediaTime& time, const MediaTime& duration, QSize size = {16, 16}) {
        QImage picture(size, QImage::Format_ARGB32_Premultiplied);
        picture.fill(color);
        writer->appendSampleBuffer(SampleBuffer::video(PixelBuffer::fromImage(picture), {duration, time}));
        ASSERT_TRUE(eventually([&] { return writer->bufferedSampleCount() == 0; }));
    }
    void finishWriter() {
        std::promise<void> finished;
        writer->finishWithCompletionHandler([&](const Result<void>&) { finished.set_value(); });
        finished.get_future().wait();
        ASSERT_TRUE(eventually([&] { return writer.use_count() == 1; }));
        collect();
    }
    static QRgb pixel(const SampleBufferRef& sample, int x = 360, int y = 288) {
        return reinterpret_cast<const QRgb*>(sample->image->row(y))[x];
    }
    // "slot:blue" of each picture.
    std::string schedule() const {
        QStringList entries;
        for (const auto& each : pictures)
            entries.append(QString("%1:%2").arg(each->presentationTime().seconds() * 25).arg(qBlue(pixel(each))));
        return entries.join(' ').toStdString();
    }

    static Ref<HYPlayoutWriterOutputDestination> outputOf(const Ref<HYDocument>& show) {
        return std::static_pointer_cast<HYPlayoutWriterOutputDestination>(
            show->outputDestinationManager->toArray().last());
    }
    static void choose(const Ref<ViewController>& pane, const QString& name, const QString& title) {
        auto* menu = pane->view()->findChild<PopUpButton*>(name);
        ASSERT_TRUE(menu && menu->findText(title) >= 0) << qPrintable(title);
        menu->setCurrentText(title);
        Q_EMIT menu->activated(menu->currentIndex());
        endTurn();
    }
    static void leavePicture(const Ref<ViewController>& pane, const QString& name) {
        pane->view()->resize(407, pane->view()->sizeHint().height());
        if (const QString gallery = qEnvironmentVariable("VELA_GALLERY"); !gallery.isEmpty())
            pane->view()->grab().save(gallery + '/' + name + ".png");
    }
    // Set up in its pane.
    Ref<HYDocument> showWithPlayout() {
        const auto show = newsShow();
        show->outputDestinationManager->addOutputDestination(
            *HYOutputDestinationTemplate::forClassName("HYPlayoutWriterOutputDestination"));
        endTurn();
        const auto settings = outputOf(show)->playoutSettings();
        const auto pane = viewFor(settings);
        choose(pane, "selectDevice:", "Studio card");
        EXPECT_EQ(settings->summary(), "Studio card, NTSC (SDI), No Audio");
        show->undoManager()->undo();
        EXPECT_EQ(settings->summary(), "No Device");
        show->undoManager()->redo();
        endTurn();
        choose(pane, "selectVideoFormatDescription:", "PAL");
        choose(pane, "selectAudioFormatDescription:", "48 kHz, 16 bit, 2 channels");
        choose(pane, "videoScalingMode", "Aspect Fill");
        leavePicture(pane, "playout");
        return show;
    }
};

TEST_F(Playout, EachFrameOfTheCardShowsThePictureOfItsTime) {
    const struct {
        MediaTime duration;
        const char* schedule;
    } cases[] = {{{1, 25}, "28:1 29:2 30:3 31:4 32:5 33:6 34:7 35:0"},
                 {{1, 50}, "28:1 29:3 30:5 31:7 32:0"},
                 {{1001, 30000}, "28:1 29:2 30:3 31:4 32:5 33:6 34:0"},
                 {{1, 15}, "28:1 29:1 30:2 31:2 32:3 33:4 34:4 35:5 36:5 37:6 38:7 39:7 40:0"}};
    for (const auto& [duration, wanted] : cases) {
        startWriter(DeckLinkKeyingModeExternal);
        for (int frame = 0; frame < 7; ++frame) append(qRgb(0, 0, frame + 1), duration * frame, duration);
        finishWriter();
        EXPECT_EQ(schedule(), wanted);
        EXPECT_EQ(writer->droppedFramesCount(), 0u);
    }
}

TEST_F(Playout, APictureThatIsLateIsDroppedAndMovesNoOther) {
    startWriter(DeckLinkKeyingModeExternal);
    append(qRgb(0, 0, 1), {0, 25}, {1, 25});
    card->outputTime = 1.21;
    for (int frame = 1; frame < 5; ++frame) append(qRgb(0, 0, frame + 1), {frame, 25}, {1, 25});
    finishWriter();
    EXPECT_EQ(schedule(), "28:1 31:4 32:5 33:0");
    EXPECT_EQ(writer->droppedFramesCount(), 2u);
}

TEST_F(Playout, APictureIsCentredAndKeyedAsTheCardNeedsIt) {
    for (const auto& [keying, wanted] :
         {std::pair(DeckLinkKeyingModeExternal, 0x80008000), {DeckLinkKeyingModeInternal, 0x8000ff00}}) {
        startWriter(keying);
        append(0x80008000, {0, 25}, {1, 25}, {800, 100});
        finishWriter();
        for (const auto& [x, y, isCovered] :
             {std::tuple(0, 237, false), {0, 238, true}, {719, 337, true}, {719, 338, false}})
            EXPECT_EQ(pixel(pictures[0], x, y), isCovered ? wanted : 0) << y;
    }
}

TEST_F(Playout, VideoReachesACardWithoutAKeyerAsItIs) {
    startWriter(DeckLinkKeyingModeNone);
    const auto video = PixelBuffer::create({720, 576}, PixelFormat::NV12);
    for (int y = 0; y < 576; ++y) std::memset(video->row(y), 101, 720);
    for (int i = 0; i < 288 * 360; ++i) {
        uint8_t* colors = video->plane(1).data + size_t(i / 360) * video->plane(1).bytesPerRow + 2 * (i % 360);
        colors[0] = 93, colors[1] = 161;
    }
    writer->appendSampleBuffer(SampleBuffer::video(video, {MediaTime(1, 25), MediaTime(0, 25)}));
    finishWriter();
    const uint8_t* row = pictures[0]->image->row(100); // U Y V Y
    EXPECT_EQ((std::vector<int>{row[0], row[1], row[2], row[3]}), (std::vector<int>{93, 101, 161, 101}));
}

TEST_F(Playout, SoundIsUnbrokenAndInTimeWithThePictures) {
    startWriter(DeckLinkKeyingModeNone);
    append(qRgb(0, 0, 1), {0, 25}, {1, 25});
    const auto tone = [](double seconds) { return 0.5 * std::sin(2 * M_PI * 440 * seconds); };
    for (int first = 0; first < 10000; first += 1000) {
        std::vector<float> planes(2000);
        for (int index = 0; index < 1000; ++index) planes[1000 + index] = float(tone((first + index) / 44100.0));
        writer->appendSampleBuffer(SampleBuffer::audio(AudioStreamDescription::planarFloat(44100, 2), 1000,
                                                       QByteArray(reinterpret_cast<char*>(planes.data()), 8000),
                                                       {first, 44100}));
    }
    finishWriter();
    int position = 0;
    double worst = 0;
    for (const auto& piece : sounds) {
        ASSERT_EQ(piece->presentationTime(), pictures[0]->presentationTime() + MediaTime(position, 48000));
        const auto* samples = reinterpret_cast<const int16_t*>(piece->data.constData());
        for (int index = 0; index < piece->sampleCount * 8; ++index) {
            const int at = position + index / 8;
            if (at > 50)
                worst = std::max(worst, std::abs(samples[index] / 32768.0 - (index % 8 == 1 ? tone(at / 48000.0) : 0)));
        }
        position += piece->sampleCount;
    }
    EXPECT_NEAR(position, 10884, 50);
    EXPECT_LT(worst, 0.001);
}

TEST_F(Playout, AShowPlaysUntilItsCardGoes) {
    const auto show = showWithPlayout();
    const auto output = outputOf(show);
    card->outputTime = 0.0; // so that a busy machine makes no frame late
    const QString lastStep = show->undoManager()->undoActionName();
    output->start();
    output->start();
    ASSERT_TRUE(shows(*show, Qt::blue));
    ASSERT_TRUE(eventually([&] { return collect(), pictures.size() > 25 && sounds.size() > 5; }));
    leavePicture(viewFor(output, StatusRole), "status");
    EXPECT_EQ(PixelBuffer::image(pictures.last()->image).size(), QSize(720, 576));
    EXPECT_GT(PixelBuffer::image(pictures.last()->image).pixelColor(360, 288).blue(), 250);
    for (int index = 1; index < pictures.size(); ++index)
        EXPECT_GE(pictures[index]->presentationTime() - pictures[index - 1]->presentationTime(), MediaTime(1, 25));

    driver->unplug(card);
    browser.refresh();
    ASSERT_TRUE(eventually([&] { return output->liveState() == HYLiveState::Off && !card->playbackSettings(); }));
    ASSERT_FALSE(output->troubles->isEmpty());
    EXPECT_EQ(output->troubles->gravest().text, "The selected device Studio card was disconnected from the system.");
    card = driver->plugIn("Studio card", 0, 5);
    browser.refresh();
    ASSERT_TRUE(eventually([&] { return output->liveState() == HYLiveState::Preview; }));
    EXPECT_EQ(show->undoManager()->undoActionName(), lastStep);
    EXPECT_EQ(output->troubles->gravest().text, "The playout has ended, as Studio card was disconnected.")
        << "it does not begin again by itself";

    output->start();
    ASSERT_TRUE(eventually([&] { return output->isLive(); }));
    EXPECT_TRUE(output->troubles->isEmpty());
    card->fault = "It is too hot.";
    EXPECT_TRUE(eventually([&] { return !output->isLive(); }));
    EXPECT_EQ(output->troubles->gravest().text, "It is too hot.");
}

TEST_F(Playout, ANewOutputTakesTheFormatsWithWhichItsCardWasUsed) {
    const auto show = showWithPlayout();
    outputOf(show)->start();
    ASSERT_TRUE(eventually([&] { return outputOf(show)->isLive(); }));
    outputOf(show)->stop();
    ASSERT_TRUE(eventually([&] { return !outputOf(show)->isActive(); }));
    ASSERT_TRUE(HYOutputDispatcher::waitUntilAllWritersAreClosed(Seconds(60)));
    show->outputDestinationManager->addOutputDestination(outputOf(show)->kind());
    endTurn();
    choose(viewFor(outputOf(show)->playoutSettings()), "selectDevice:", "Studio card");
    EXPECT_EQ(outputOf(show)->summaryText(), "Studio card, PAL (SDI), 48 kHz, 16 bit, 2 channels");
}

TEST_F(Playout, ARunWaitsForTheOneBeforeToLeaveTheCard) {
    const auto show = showWithPlayout();
    card->fault = "The output is in use.";
    outputOf(show)->start();
    EXPECT_FALSE(spinUntil([&] { return !outputOf(show)->isActive(); }, 1000));
    card->fault = QString();
    EXPECT_TRUE(eventually([&] { return outputOf(show)->isLive(); }));
}

// A camera may be on air through the card, perhaps in another show.
TEST_F(Playout, TheCardsInputIsLeftAloneUntilItIsKeyedOver) {
    const auto show = showWithPlayout();
    const auto settings = outputOf(show)->playoutSettings();
    const auto device = settings->deckLinkDevice();
    const auto connection = [&] { return device->captureSettings().videoConnection; };
    ASSERT_EQ(settings->videoInputConnection(), "SDI");
    ASSERT_TRUE(device->setCaptureActiveVideoConnection("HDMI"));

    show->outputDestinationManager->duplicateOutputDestination(outputOf(show));
    endTurn();
    EXPECT_EQ(connection(), "HDMI") << "as when a stored show is opened";
    const auto pane = viewFor(settings);
    choose(pane, "selectDevice:", "Studio card");
    EXPECT_EQ(connection(), "HDMI");
    choose(pane, "selectKeyingMode:", DeckLinkKeyingModeInternal);
    EXPECT_EQ(connection(), "HDMI");
    EXPECT_EQ(settings->videoInputConnection(), "HDMI");
    choose(pane, "selectVideoInputConnection:", "SDI");
    EXPECT_EQ(connection(), "SDI");
}

TEST_F(Playout, TheStoredFormatsOfAnAbsentCardDoNotReachAnother) {
    const auto show = showWithPlayout();
    const auto settings = outputOf(show)->playoutSettings();
    const auto chosen = settings->device();
    const QVariantMap before = settings->dictionaryRepresentation();
    QVariantMap stored = before;
    stored["device"] = QVariantMap{{"modelName", "Other"}, {"displayName", "Other"}, {"identifier", 99}};
    stored["videoFormatDescription"] = "video 1280x720 1/50 2vuy";
    settings->restoreWithDictionary(stored);
    settings->device = chosen;

    driver->unplug(card);
    browser.refresh();
    ASSERT_TRUE(eventually([&] { return !settings->ready(); }));
    card = driver->plugIn("Studio card", 0, 5);
    browser.refresh();
    ASSERT_TRUE(eventually([&] { return settings->ready(); }));
    EXPECT_EQ(settings->dictionaryRepresentation(), before);
}

TEST_F(Playout, AStoredShowKeepsItsSettingsWithoutTheDriverAndPlaysAgainWithIt) {
    auto show = showWithPlayout();
    outputOf(show)->start();
    ASSERT_TRUE(eventually([&] { return outputOf(show)->isLive(); }));
    const QVariantMap settings = outputOf(show)->settings->dictionaryRepresentation();
    EXPECT_EQ(settings["videoFormatDescription"], "video 720x576i 1/25 2vuy");
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    show->close();
    show = open(path);
    EXPECT_TRUE(eventually([&] { return outputOf(show)->isLive(); }));
    show->close();

    DeckLinkDriver::setShared(nullptr);
    if (DeckLinkDriver::shared()) GTEST_SKIP() << "This machine has the driver.";
    show = open(path);
    const auto output = outputOf(show);
    EXPECT_EQ(output->kind().unavailableReason(), "The DeckLink driver (Desktop Video) is not installed.");
    EXPECT_EQ(output->liveState(), HYLiveState::Off);
    EXPECT_EQ(output->settings->dictionaryRepresentation(), settings);
    leavePicture(viewFor(output->playoutSettings()), "absent");

    DeckLinkDriver::setShared(driver);
    browser.refresh();
    ASSERT_TRUE(eventually([&] { return output->isReadyToGoLive(); }));
    EXPECT_EQ(output->summaryText(), "Studio card, PAL (SDI), 48 kHz, 16 bit, 2 channels");
}

} // namespace
} // namespace vela::testing
