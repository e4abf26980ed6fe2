#include "WriterTest.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/AudibleSource.h"
#include "libs/mediawriters/MovieFileWriter.h"
#include "platform/data/Json.h"

namespace vela::testing {
namespace {

struct Names : HYRecordFilenameTokenizerDelegate {
    QString show, mix;
    QString fileName() const override { return "Doc"; }
    QString extension() const override { return "mov"; }
    QString title() const override { return show; }
    QString audioMixName() const override { return mix; }
    QString videoSourceName() const override { return {}; }
};

TEST(FileNames, TokensAreFilledInAndTheNameStaysOneComponent) {
    const struct {
        const char *pattern, *show, *mix, *name;
    } cases[] = {{"", "Morning News", "Stage", "Morning News (Stage) 2024-03-05 07-08-09.mov"},
                 {"", "", "", "Show 2024-03-05 07-08-09.mov"},
                 {"%show", "../B: %year", "", "_._B_ 2024"},
                 {"%show.%extension", ".NET", "", "_NET.mov"},
                 {"%show", "a\n!rm\r", "", "a!rm"},
                 {"%show.%extension", "What now? *\"<>|\\", "", "What now_ ______.mov"},
                 {"%show", "Finale. ", "", "Finale_"},
                 {"%show %videosource.%extension", "1st half", "", "1st half.mov"},
                 {"%videosource.%extension", "Derby", "", "Derby.mov"},
                 {"%videosource.mp4", "Derby", "", "Derby.mp4"},
                 {"%document     %millisecond", "", "", "Doc  020"}};
    for (const auto& each : cases) {
        Names names;
        names.show = each.show;
        names.mix = each.mix;
        const QDateTime moment(QDate(2024, 3, 5), QTime(7, 8, 9, 20));
        EXPECT_EQ(HYRecordFilenameTokenizer(names).detokenizeFilename(each.pattern, moment).toStdString(), each.name);
    }
    Names names;
    names.show = QString(300, QChar(0x65b0));
    const QString long_ = HYRecordFilenameTokenizer(names).detokenizeFilename("%show.%extension");
    EXPECT_LE(long_.toUtf8().size(), 250);
    EXPECT_TRUE(long_.startsWith(QChar(0x65b0)) && long_.endsWith(".mov"));
    const QDateTime noon(QDate(2024, 3, 5), QTime(12, 0));
    const QString dated = HYRecordFilenameTokenizer(names).detokenizeFilename("", noon);
    EXPECT_TRUE(dated.startsWith(QChar(0x65b0)) && dated.endsWith(" 2024-03-05 12-00-00.mov"));
}

TEST(FileNames, AreFixedOnlyWithoutAnyPartOfTheTime) {
    Names names;
    const HYRecordFilenameTokenizer tokenizer(names);
    EXPECT_TRUE(tokenizer.isFixed("%show.%extension"));
    for (const char* token : {"year", "month", "day", "hour", "minute", "second", "millisecond"})
        EXPECT_FALSE(tokenizer.isFixed("%show %" + QString(token) + ".%extension")) << token;
}

TEST(FreeSpace, IsSmoothedButAFullDiskCountsAtOnce) {
    FreeSpaceHistory history;
    double now = 0;
    for (int bytes : {100, 100, 100, 100, 100}) history.add(bytes, now += 5);
    EXPECT_FALSE(history.secondsLeft());
    for (auto [reading, smoothed] : {std::pair(40, 90), {-1, 90}, {40, 80}}) {
        history.add(reading, now += 5);
        EXPECT_EQ(history.bytes(), smoothed);
    }
    EXPECT_EQ(history.secondsLeft(), 80);
    for (int bytes : {0, 700}) {
        history.add(bytes, now += 5);
        EXPECT_EQ(history.bytes(), bytes);
    }
}

TEST(Captures, KeepTheirGridAndCountWhatAStallCost) {
    CaptureSchedule schedule, single;
    const std::pair<double, std::optional<int64_t>> frames[] = {{1, 0},    {5.9, {}},  {6.1, 0},
                                                                {23.0, 2}, {25.9, {}}, {26.1, 0}};
    for (const auto& [now, missed] : frames) EXPECT_EQ(schedule.takeFrame(now, 5), missed) << now;
    EXPECT_TRUE(single.takeFrame(1, {}));
    EXPECT_FALSE(single.takeFrame(99, {}));
}

class Microphone : public AudibleSource {
public:
    using AudibleSource::AudibleSource;
    HYSourceCategory category() const override { return HYSourceCategory::Video; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Still; }
};

using Settings = WriterTest;

TEST_F(Settings, EachEditIsOneStepOfUndoAndSurvivesSaving) {
    const auto microphone = make<Microphone>(show);
    show->sourceRepository->insertSource(microphone);
    const auto output = addRecording();
    const auto encoders = output->recordSettings()->streamAdvancedSettings();
    const auto video = encoders->videoDataSettings();
    const auto audio = output->audioProvider();
    const std::function<void()> edits[] = {
        [&] { video->videoSizeType = HYStreamSettingsVideoSizeTypeCustom; },
        [&] { video->videoSizeWidth = 100; },
        [&] { video->videoSizeType = HYStreamSettingsVideoSizeTypeHalfProgram; },
        [&] { video->videoHProfileLevelName = "H264_Main_4_1"; },
        [&] { video->constantBitRate = true; },
        [&] { encoders->audioDataSettings->audioDataRate = 128; },
        [&] { audio->changeWithUndo([&] { audio->selectSoloSource(microphone->identifier()); }); },
        [&] { audio->changeWithUndo([&] { audio->selectAudioMix(HYAudioNoMix); }); },
        [&] {
            output->settings->updateWithApiRepresentation({{"filename", jsonNull()}, {"location", 5}});
        }};
    std::vector<QVariantMap> states{output->dictionaryRepresentation()};
    for (const auto& edit : edits) {
        edit();
        endTurn();
        states.push_back(output->dictionaryRepresentation());
        EXPECT_NE(states.back(), states[states.size() - 2]);
    }
    for (size_t i = states.size() - 1; i-- > 0;) {
        show->undoManager()->undo();
        EXPECT_EQ(output->dictionaryRepresentation(), states[i]) << i;
    }
    for (size_t i = 1; i < states.size(); ++i) {
        show->undoManager()->redo();
        EXPECT_EQ(output->dictionaryRepresentation(), states[i]) << i;
    }
    EXPECT_EQ(encoders->advancedStreamSettingsDescription(), "H.264 160 x 90 @ 1100 kBit/s, AAC @ 128 kBit/s ");

    manager->restoreWithDictionaryRepresentations(manager->dictionaryRepresentations());
    EXPECT_EQ(manager->toArray().at(0)->dictionaryRepresentation(), states.back());
}

TEST(EncoderSettings, DataRatesSuitThePicture) {
    using Use = HYAVEncoderSettings::Use;
    const struct {
        QSize size;
        double frameRate;
        int streamed, recorded; // kbit/s
    } cases[] = {{{1920, 1080}, 30, 6000, 16000},
                 {{1920, 1080}, 60, 10100, 26900},
                 {{1280, 720}, 30, 3300, 8700},
                 {{3840, 2160}, 30, 17000, 45300},
                 {{160, 90}, 30, 500, 500}};
    for (const auto& [size, frameRate, streamed, recorded] : cases) {
        EXPECT_EQ(HYAVEncoderSettings::videoDataRateFor(Use::Streaming, size, frameRate), streamed);
        EXPECT_EQ(HYAVEncoderSettings::videoDataRateFor(Use::Recording, size, frameRate), recorded);
    }
}

TEST_F(Settings, OnlyWhatIsNewGetsDataRatesForTheShow) {
    const auto output = addRecording();
    const auto encoders = output->recordSettings()->streamAdvancedSettings();
    EXPECT_EQ(encoders->videoDataSettings->videoDataRate(), 1100);
    EXPECT_EQ(encoders->audioDataSettings->audioDataRate(), 160);
    QVariantMap stored = output->dictionaryRepresentation();
    QVariantMap settings = stored["recordSettings"].toMap();
    settings["recordSettings"] = QVariantMap{{"videoKeyFrameInterval", 3}};
    stored["recordSettings"] = settings;
    manager->restoreWithDictionaryRepresentations({stored});
    const auto restored = std::static_pointer_cast<HYFileWriterOutputDestination>(manager->toArray().at(0))
                              ->recordSettings()
                              ->streamAdvancedSettings();
    EXPECT_EQ(restored->videoDataSettings->videoDataRate(), 2500);
    EXPECT_EQ(restored->audioDataSettings->audioDataRate(), 64);
}

TEST_F(Settings, ADataRateThatNobodyHasChosenFollowsTheShowAlsoOnceItWasSaved) {
    addRecording();
    manager->restoreWithDictionaryRepresentations(manager->dictionaryRepresentations());
    const auto output = std::static_pointer_cast<HYFileWriterOutputDestination>(manager->toArray().at(0));
    const auto video = output->recordSettings()->streamAdvancedSettings->videoDataSettings();
    const int before = video->videoDataRate;
    show->showController->showSettings->width = 1280;
    EXPECT_TRUE(eventually([&] { return video->videoDataRate() > before; }));
    video->videoDataRate = 5000;
    show->showController->showSettings->width = 1920;
    EXPECT_FALSE(spinUntil([&] { return video->videoDataRate() != 5000; }, 300));
}

TEST_F(Settings, TheSizeFollowsItsRuleAndIsKeptWithinTheShow) {
    const auto output = addRecording();
    const auto video = output->recordSettings()->streamAdvancedSettings->videoDataSettings();
    video->videoSizeType = HYStreamSettingsVideoSizeTypeHalfSource;
    show->showController->showSettings->width = 642;
    EXPECT_TRUE(eventually([&] { return video->videoSizeWidth() == 321; }));
    endTurn();
    EXPECT_NE(show->undoManager()->undoActionName(), "Change Video Dimensions") << "the show was made wider";
    for (auto [typed, kept] : {std::pair(8000, 642), {5, 10}, {300, 300}}) {
        QVariant value = typed;
        EXPECT_EQ(bool(video->validateValueForKey("videoSizeWidth", value)), typed == kept);
        EXPECT_EQ(value, kept);
    }
}

// By the rate it chooses its threads, and how often a picture is coded whole.
TEST_F(Settings, TheEncoderIsReadyForASourceThatComesFasterLater) {
    const auto source = make<Microphone>(show); // any has pictures
    const auto frame = std::make_shared<NMCoreVideoFrame>(PixelBuffer::create({32, 18}));
    frame->setDuration({1, 5});
    source->setVideoFrameAndApplyFilter(frame);
    show->sourceRepository->insertSource(source);
    const auto output = addRecording();
    output->videoProvider()->selectVideoSourceWithIdentifier(source->identifier());
    ASSERT_EQ(output->videoProvider()->frameRate(), MediaTime(1, 5));
    const auto writer = make<NMMOAVFoundationURLWriter>(url);
    output->recordSettings()->streamAdvancedSettings->videoDataSettings->configureWriter(*writer);
    EXPECT_DOUBLE_EQ(writer->videoEncoderSettings().expectedFrameRate, 1 / show->frameRate().seconds());
}

TEST_F(Settings, OddAndOlderRecordsStillMakeAWriter) {
    const auto output = addRecording();
    const auto settings = output->recordSettings();
    QString summary;
    const Token token = output->summaryText.observe(output.get(), [&](const QString& now) { summary = now; });
    settings->restoreWithDictionary(
        {{"recordLocation", "/x"}, {"audioCodec", "lpcm"}, {"videoSelection", "HYRecordSettingsVideoSelectionNone"}});
    EXPECT_EQ(summary.toStdString(), "/x, Program Mix (Linear PCM)");

    settings->streamAdvancedSettings->restoreWithDictionary({{"videoSizeType", 1},
                                                             {"width", 9000},
                                                             {"height", 100},
                                                             {"videoDataRate", "much"},
                                                             {"videoKeyFrameInterval", 0.5},
                                                             {"videoFrameRateOption", 50},
                                                             {"videoCodec", "H.264"},
                                                             {"videoCodecType", fourCharCode("hvc1")},
                                                             {"videoHProfileLevel", "H264_Main_4_1"}});
    const auto writer = make<NMMOAVFoundationURLWriter>(url);
    settings->streamAdvancedSettings->videoDataSettings->configureWriter(*writer);
    EXPECT_EQ(writer->videoFormatDescription()->dimensions, QSize(320, 100));
    EXPECT_EQ(writer->videoFormatDescription()->subtype, fourCharCode("hvc1"));
    const auto& compression = writer->videoEncoderSettings();
    EXPECT_EQ(compression.averageBitRate, 2'500'000);
    EXPECT_EQ(compression.maxKeyFrameIntervalDuration, 1);
    EXPECT_DOUBLE_EQ(compression.expectedFrameRate, 50);
    EXPECT_TRUE(compression.profileLevel.isEmpty());
}

} // namespace
} // namespace vela::testing
