#include "files/HYFileReference.h"
#include "keys/HYMediaCommand.h"
#include "media/tests/Clips.h"
#include "movies/HYLastRecordingSource.h"
#include "movies/SoundFollower.h"
#include "object/NotificationCenter.h"
#include "rendering/NMVideoFrame.h"
#include "testing/Testing.h"

#include <gmock/gmock.h>
#include <thread>

namespace vela {
namespace {

using testing::spinUntil;
using Command = HYMediaCommand;

constexpr double frame = 1001.0 / 30000;

// An input that plays what it is given as fast as the test says.
struct Ear : HYAudioDataProviderDelegate {
    void providerDidOutputAudioSampleBuffer(HYAudioDataProvider&, const SampleBufferRef& buffer) override {
        std::lock_guard lock(mutex);
        sound.insert(sound.end(), buffer->channel(0), buffer->channel(0) + buffer->sampleCount);
        stored += buffer->sampleCount;
    }
    uint32_t availablePrefetchAudioSampleSize() const override { return 100'000; }
    uint32_t prefetchedAudioSamples() const override { return uint32_t(std::max<int64_t>(0, stored - played)); }
    MediaTime currentPlaybackTimeWithSampleReferenceCount(int64_t) const override {
        return MediaTime::positiveInfinity();
    }
    std::mutex mutex;
    std::vector<float> sound;
    std::atomic<int64_t> stored = 0, played = 0;
};

class Movie : public ::testing::Test {
protected:
    ~Movie() override {
        if (source) source->cleanup();
    }
    // Thirty numbered pictures, most of them predicted, and a sound that rises evenly.
    static QString film() {
        static const Clips clips;
        return clips.make("film.mov", Clips::numbered("30000/1001", 30) +
                                          " -f lavfi -i aevalsrc=0.1+t/2:s=48000:d=1.02 -c:v libx264 -bf 2 -g 15 "
                                          "-c:a pcm_f32le");
    }
    void open(const QString& path, HYMoviePlaybackMode mode) {
        source = HYMoviePlayerSource::withFileReference(
            nullptr, make<HYFileReference>(nullptr, QUrl::fromLocalFile(path), HYFileReferenceModeAbsolutePath));
        source->playbackMode = mode;
    }
    int shown() const {
        const auto picture = source->unfilteredVideoFrame();
        return picture ? Clips::number(picture->imageBuffer()) : -1;
    }
    // So many frames later. However slow the decoder is here, it gets its time: the clock then hardly moves.
    bool shows(int number, int frames = 1) {
        time += frames * frame;
        const auto cycle = [&] {
            source->cycleWithLayerTime(time += 1e-8, frame);
            return shown() == number;
        };
        return spinUntil(cycle, 20000);
    }

    Ref<HYMoviePlayerSource> source;
    double time = 100;
};

TEST_F(Movie, ThePictureFollowsTheLayerTimeThroughLateFramesPauseAndSeek) {
    open(film(), HYMoviePlaybackModePlayOnce);
    source->playbackRange = TimeRange{{5 * 1001, 30000}, {20 * 1001, 30000}};
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    ASSERT_TRUE(shows(5));
    ASSERT_TRUE(shows(6));
    ASSERT_TRUE(shows(15, 9));
    EXPECT_NEAR(source->remainingTime(), 10 * frame, 0.002);

    source->activateMediaControls(Command::Pause);
    EXPECT_EQ(source->availableMediaControls(), 8433u);
    ASSERT_TRUE(shows(15, 20));
    source->activateMediaControls(Command::Play);
    ASSERT_TRUE(shows(16));

    source->activateMediaControls(Command::Pause);
    source->activateMediaControls(Command::SeekToTime, {{"time", 3.5 * frame}});
    source->activateMediaControls(HYMoviePlayerSource::PauseAfterNextFrame);
    source->activateMediaControls(Command::Play);
    ASSERT_TRUE(shows(8, 0));
    EXPECT_FALSE(source->isPlaying());
    source->activateMediaControls(Command::Play);
    ASSERT_TRUE(shows(9));
    ASSERT_TRUE(shows(24, 15));
    ASSERT_TRUE(shows(-1));
    EXPECT_EQ(source->remainingTime(), 0);
}

TEST_F(Movie, ALoopHasEveryPictureAndUnbrokenSound) {
    open(film(), HYMoviePlaybackModeLoop);
    const auto ear = std::make_shared<Ear>();
    source->addAudioDelegate(ear);
    source->activateForEmbeddedRenderingTarget(HYRenderingTargetEmbedded, nullptr);
    ASSERT_TRUE(shows(0));
    for (int i = 1; i < 95; ++i) {
        ear->played = int64_t(i * frame * 48000);
        ASSERT_TRUE(shows(i % 30)) << i;
        ASSERT_NEAR(source->playbackTime().seconds(), i % 30 * frame, 0.002) << i;
    }
    constexpr int round = 30 * 1001 * 48 / 30;
    ASSERT_TRUE(spinUntil([&] { return ear->stored >= 3 * round; }));
    std::lock_guard lock(ear->mutex);
    const float gain = ear->sound[0] / 0.1f; // one channel has become two
    ASSERT_GT(gain, 0.5);
    for (int i = 0; i < 3 * round; ++i) ASSERT_NEAR(ear->sound[i] / gain, 0.1 + i % round / 96000.0, 1e-4) << i;
}

TEST_F(Movie, EachModeHasItsEndAndItsWayBackOnAir) {
    const struct {
        HYMoviePlaybackMode mode;
        HYRenderingTarget target;
        int whenBack, afterTheEnd;
    } cases[] = {{HYMoviePlaybackModePlayOnce, HYRenderingTargetProgram, 0, -1},
                 {HYMoviePlaybackModePlayOnce, HYRenderingTargetPreview, 0, 1},
                 {HYMoviePlaybackModeHoldLastFrame, HYRenderingTargetProgram, 0, 29},
                 {HYMoviePlaybackModeResume, HYRenderingTargetProgram, 11, -1}};
    for (const auto& each : cases) {
        open(film(), each.mode);
        source->activateForRenderingTarget(each.target);
        ASSERT_TRUE(shows(0));
        ASSERT_TRUE(shows(10, 10));
        source->deactivateForRenderingTarget(each.target);
        source->activateForRenderingTarget(each.target);
        ASSERT_TRUE(shows(each.whenBack, 5)) << each.mode;
        ASSERT_TRUE(shows(29, 29 - each.whenBack)) << each.mode;
        EXPECT_TRUE(shows(each.afterTheEnd, 2)) << each.mode;
        source->cleanup();
    }
}

TEST_F(Movie, ALoopWhoseFileIsGonePlaysAgainWhenItIsBack) {
    const Clips folder;
    const QString path = folder.path("gone.mov");
    QFile::copy(film(), path);
    open(path, HYMoviePlaybackModeLoop);
    QFile::remove(path);
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    EXPECT_FALSE(spinUntil([&] { return source->cycleWithLayerTime(time += frame, frame), shown() >= 0; }, 200));
    QFile::copy(film(), folder.path("whole.mov"));
    QFile::rename(folder.path("whole.mov"), path);
    EXPECT_TRUE(shows(0));
}

TEST_F(Movie, ItsSettingsAreSavedAndOlderOnesRead) {
    open(film(), HYMoviePlaybackModeResume);
    source->playbackRange = TimeRange{{1, 10}, {1, 2}};
    EXPECT_THAT(source->summaryLine().toStdString(), ::testing::MatchesRegex("Movie\\. 320.*orig.*29.97 FPS"));
    QVariantMap stored = source->dictionaryRepresentation();
    stored.remove("fileReference");
    const auto copy = make<HYMoviePlayerSource>(nullptr);
    copy->setIdentifier(source->identifier());
    ASSERT_TRUE(copy->setupWithProperties(stored));
    EXPECT_EQ(copy->playbackMode(), HYMoviePlaybackModeResume);
    EXPECT_EQ(copy->playbackRange(), source->playbackRange());
    stored.remove("playbackMode");
    stored["playbackShouldLoop"] = true;
    ASSERT_TRUE(copy->setupWithProperties(stored));
    EXPECT_EQ(copy->playbackMode(), HYMoviePlaybackModeLoop);
}

TEST_F(Movie, TheLastRecordingIsPlayedAndNotSaved) {
    source = make<HYLastRecordingSource>(nullptr);
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    NotificationCenter::shared().post("HYFileWriterOutputDestinationDidStopNotification", nullptr,
                                      {{"URL", QUrl::fromLocalFile(film())}});
    EXPECT_TRUE(shows(0));
    EXPECT_FALSE(source->dictionaryRepresentation().contains("fileReference"));
}

TEST(SoundFollower, MovesThePictureByWholeFramesAndNeverToAndFro) {
    const std::pair<double, int> cases[] = {{0.25, 6}, {0.02, 0}, {-0.02, -1}, {0.04, 1}};
    for (const auto& [lead, frames] : cases) {
        SoundFollower follower;
        for (int i = 0; i < 200; ++i) {
            follower.add(lead + (i / 30 % 2 ? -0.001 : 0.001), 0.04);
            if (i > 60) {
                ASSERT_NEAR(follower.correction(), frames * 0.04, 1e-9) << lead;
            }
        }
    }
}

} // namespace
} // namespace vela
