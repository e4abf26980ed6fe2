#include "Broadcast.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/kinds/capture/desktop/HYScreenCaptureVideoSource.h"
#include "platform/capture/SimulatedScreens.h"

#include <QRegularExpression>
#include <complex>
#include <gmock/gmock.h>
#include <numbers>
#include <span>

namespace vela::testing {
namespace {

using ::testing::HasSubstr;

// The loudest that the file is around that pitch, in dB.
double levelAt(const QString& path, int frequency) {
    const QString filter = QStringLiteral("bandpass=f=%1:w=20,").arg(frequency).repeated(3);
    const QString told = outputOf(QStringLiteral("ffmpeg -i %1 -vn -af %2volumedetect -f null -").arg(path, filter));
    return QRegularExpression("max_volume: (\\S+)").match(told).captured(1).toDouble();
}

TEST_F(Broadcast, EachOutputHasItsOwnSizeRateAndMix) {
    newShow({320, 180}, {1, 30});
    fillReferenceShow(show, referenceFilm(clips, "main", {320, 180}, 30, 440),
                      referenceFilm(clips, "small", {320, 180}, 30, 3000));
    const RtmpServer server;
    const auto whole = addRecording(*show, folder.path(), "whole.mov");
    const auto half = addRecording(*show, folder.path(), "half.mov");
    const auto stream = addStream(server, "key");
    videoSettingsOf(*half).videoSizeType = HYStreamSettingsVideoSizeTypeHalfProgram;
    videoSettingsOf(*half).frameRateOption = 15;
    const auto mix = show->audioMixer->createMix();
    mix->addMinusSource(show->sourceRepository->sourcesWithKindOfClass<HYMoviePlayerSource>().last());
    half->audioProvider()->selectAudioMix(mix->mixID);
    const auto films = show->sourceRepository->sourcesWithKindOfClass<HYMoviePlayerSource>();
    ASSERT_TRUE(eventually([&] { return films[0]->unfilteredVideoFrame() && films[1]->unfilteredVideoFrame(); }));

    startShow();
    ASSERT_TRUE(runs(*stream, 60) && runs(*whole, 15) && runs(*half, 15));
    stopShow();

    const struct {
        QString path;
        const char* format;
        bool hasSmallFilm;
    } files[] = {{folder.filePath("whole.mov"), "h264,320,180", true},
                 {folder.filePath("half.mov"), "h264,160,90,15/1", false},
                 {server.recording("key"), "h264,320,180", true}};
    for (const auto& [path, format, hasSmallFilm] : files) {
        const auto told =
            outputOf("ffprobe -v error -of csv -show_entries stream=codec_name,width,height,r_frame_rate " + path);
        EXPECT_THAT(told.toStdString(), ::testing::AllOf(HasSubstr(format), HasSubstr("aac")));
        EXPECT_GT(levelAt(path, 440), -35) << qPrintable(path);
        EXPECT_EQ(levelAt(path, 3000) > -35, hasSmallFilm) << qPrintable(path);
        const auto rows = greyRows(path, 64);
        EXPECT_GT(QSet(rows.begin(), rows.end()).size(), 1) << "It does not move: " << qPrintable(path);
    }
}

// How loud the file is at that pitch in each twentieth of a second.
std::vector<double> levelsAt(const QString& path, int frequency) {
    constexpr int window = 2400;
    const QByteArray raw = outputOf("ffmpeg -v fatal -i " + path + " -vn -ac 1 -ar 48000 -f f32le -");
    const std::span samples(reinterpret_cast<const float*>(raw.data()), raw.size() / sizeof(float));
    std::vector<double> levels;
    for (size_t at = 0; at + window <= samples.size(); at += window) {
        std::complex<double> sum = 0;
        for (int i = 0; i < window; ++i)
            sum += double(samples[at + i]) * std::polar(1.0, 2 * std::numbers::pi * frequency * i / 48000);
        levels.push_back(std::abs(sum) * 2 / window);
    }
    return levels;
}

struct FilmOnAir : Broadcast, ::testing::WithParamInterface<bool> {};

// By a variant of its own layer the sound fades over; another layer is heard at once.
TEST_P(FilmOnAir, FadesAwayWhenAnotherReplacesIt) {
    newShow({320, 180}, {1, 30});
    const auto first = addFilm(show, referenceFilm(clips, "first", {320, 180}, 30, 440)),
               second = addFilm(show, referenceFilm(clips, "second", {320, 180}, 30, 3000));
    const auto before = putOnAir(*show, "singlevideo", first);
    const auto next = GetParam() ? before->addSetting() : nullptr;
    if (next) next->setSource(second, before->ports().sourceInputKeys.value(0));
    ASSERT_TRUE(eventually([&] { return bool(first->unfilteredVideoFrame()); }));
    const auto recording = addRecording(*show, folder.path(), "films.mov");
    startShow();
    ASSERT_TRUE(runs(*recording, 45));
    if (!next) putOnAir(*show, "singlevideo", second);
    before->changeLiveSetting(next);
    ASSERT_TRUE(runs(*recording, 45));
    stopShow();

    const auto countBetween = [&](int frequency) {
        const auto levels = levelsAt(folder.filePath("films.mov"), frequency);
        const double most = levels.empty() ? 0 : std::ranges::max(levels);
        EXPECT_GT(most, 0.05);
        return std::ranges::count_if(levels, [&](double level) { return level > 0.1 * most && level < 0.9 * most; });
    };
    EXPECT_GE(countBetween(440), 3);
    EXPECT_EQ(countBetween(3000) > 2, GetParam());
}

INSTANTIATE_TEST_SUITE_P(ByALayerOrAVariant, FilmOnAir, ::testing::Bool());

TEST_F(Broadcast, EveryRecordedFrameShowsOneLayerSetOrTheOther) {
    using Action = HYLayerSetMemberLayerSetting::Action;
    newShow({320, 180}, {1, 30});
    const auto white = addPicture(show, "White", {160, 90}, Qt::white);
    const Ref<HYLayerSet> sets[] = {show->layerSetManager->createEmptyLayerSet(),
                                    show->layerSetManager->createEmptyLayerSet()};
    for (int i = 0; i < 10; ++i) { // side by side; each set has every other one
        const auto layer = addLayer(*show, "pipwindow");
        const auto variant = layer->editSetting();
        variant->setSource(white, "hyIn_VideoSourceAImage");
        const QVariantMap values{{"hyGroup_Window__X_TypeNembaX", 0.2 * i - 0.9},
                                 {"hyGroup_Window__Width", 7},
                                 {"hyIn_InTransitionType", 0},
                                 {"hyIn_OutTransitionType", 0}};
        for (const auto& [key, value] : values.asKeyValueRange()) variant->setValue(value, key);
        sets[i % 2]->appendLayerSetting({Action::Live}, layer);
        sets[1 - i % 2]->appendLayerSetting({Action::ForceOff}, layer);
    }
    for (const auto& set : sets) show->layerSetManager->appendLayerSet(set);
    const auto recording = addRecording(*show, folder.path(), "sets.mov");
    startShow();
    for (int round = 0; round < 24; ++round) {
        sets[round % 2]->recall();
        ASSERT_TRUE(runs(*recording, 2 + round % 3));
    }
    stopShow();

    QStringList seen;
    for (const QByteArray& row : greyRows(folder.filePath("sets.mov"), 10)) {
        QString picture;
        for (const char grey : row) picture += uint8_t(grey) > 7 ? '#' : '-';
        if (!seen.contains(picture) && (!seen.isEmpty() || picture.contains('#'))) seen.append(picture);
    }
    seen.sort();
    EXPECT_EQ(seen.join(' ').toStdString(), "#-#-#-#-#- -#-#-#-#-#");
}

// A display's fourth bytes are no alpha, though the program is then the captured picture itself.
TEST_F(Broadcast, AScreenAloneOnAirIsRecordedOpaque) {
    QImage white(320, 180, QImage::Format_RGB32);
    white.fill(Qt::white);
    const auto screens = std::make_shared<SimulatedScreens>();
    screens->setDisplay({7, "DP-1", white.rect()}, white);
    Screens::setShared(screens);
    newShow(white.size(), {1, 30});
    const auto screen = make<HYScreenCaptureVideoSource>(show);
    screen->setupAsNewSource();
    show->sourceRepository->insertSource(screen);
    putOnAir(*show, "singlevideo", screen);
    const auto& program = *show->programRenderingEngine;
    ASSERT_TRUE(
        eventually([&] { return program.latestFrame() && program.latestFrame()->format() == PixelFormat::BGRX; }));
    EXPECT_EQ(QImage::fromData(program.lastRenderedVideoFrame()->pngData()).pixel(160, 90), 0xffffffff);

    const auto keyed = addRecording(*show, folder.path(), "keyed.mov"),
               plain = addRecording(*show, folder.path(), "plain.mov");
    videoSettingsOf(*keyed).videoCodecType = fourCharCode("ap4h");
    startShow();
    ASSERT_TRUE(runs(*keyed, 10) && runs(*plain, 10));
    stopShow();
    for (const char* what : {"keyed.mov -vf alphaextract,", "keyed.mov -vf ", "plain.mov -vf "}) {
        const QByteArray levels =
            outputOf("ffmpeg -v fatal -i " + folder.path() + '/' + what + "scale=1:1,format=gray -f rawvideo -");
        ASSERT_FALSE(levels.isEmpty());
        for (const char level : levels) EXPECT_GE(uint8_t(level), 250) << what;
    }
    Screens::setShared(nullptr);
}

} // namespace
} // namespace vela::testing
