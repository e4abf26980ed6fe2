#include "Clips.h"
#include "platform/media/PreviewPlayer.h"
#include "platform/testing/SilentVolume.h"
#include "platform/testing/Testing.h"
#include "platform/threads/HostClock.h"

#include <mutex>

using namespace vela;
using vela::testing::spinUntil;

namespace {

// A player of ten seconds with numbered pictures and sound, and what came out of it.
struct Preview {
    explicit Preview(const QString& path) : player(make<PreviewPlayer>(path)) {
        player->setVideoHandler([this](const SampleBufferRef& picture) {
            std::lock_guard lock(mutex);
            numbers.push_back(Clips::number(picture->image));
            times.push_back(hostSeconds());
        });
        player->setAudioHandler([this](const SampleBufferRef& sound, uint64_t hostTime) {
            std::lock_guard lock(mutex);
            if (soundFrames == 0) soundBegin = double(hostTime) / 1e9;
            soundFrames += sound->sampleCount;
            for (int i = 0; i < sound->sampleCount; ++i) loudest = std::max(loudest, std::abs(sound->channel(0)[i]));
        });
    }
    size_t pictures() {
        std::lock_guard lock(mutex);
        return numbers.size();
    }

    std::mutex mutex;
    std::vector<int> numbers;
    std::vector<double> times;
    int64_t soundFrames = 0;
    double soundBegin = 0;
    float loudest = 0;
    Ref<PreviewPlayer> player; // goes first
};

QString film() {
    static Clips clips;
    return clips.make("film.mp4", Clips::numbered("25", 250) + " -f lavfi -i sine=d=10 -c:v libx264 -bf 2 -g 100");
}

} // namespace

TEST(PreviewPlayer, PlaysAStretchInTimeAndStops) {
    Preview preview(film());
    auto& player = *preview.player;
    player.setForwardPlaybackEndTime({3, 1});
    int ends = 0, ticks = 0;
    bool sought = false;
    player.setEndHandler([&] { ++ends; });
    auto token = player.addPeriodicTimeObserver(0.025, [&](MediaTime time) {
        ++ticks;
        EXPECT_GE(time, MediaTime(2, 1));
        EXPECT_LE(time, MediaTime(3, 1));
    });
    player.volume = 0.5;
    player.seek({2, 1}, [&](bool finished) {
        sought = finished;
        player.play();
    });
    ASSERT_TRUE(spinUntil([&] { return ends > 0; }));
    EXPECT_TRUE(sought);
    EXPECT_EQ(player.rate(), 0);
    EXPECT_EQ(player.timeControlStatus(), PreviewPlayer::Paused);
    EXPECT_EQ(player.currentTime(), MediaTime(3, 1));
    EXPECT_GT(ticks, 0);

    std::lock_guard lock(preview.mutex);
    ASSERT_GE(preview.numbers.size(), 2u);
    EXPECT_EQ(preview.numbers.front(), 50); // the still after the seek
    EXPECT_EQ(preview.numbers.back(), 74);
    for (size_t i = 2; i < preview.numbers.size(); ++i) {
        EXPECT_GT(preview.numbers[i], preview.numbers[i - 1]);
        const double due = preview.soundBegin + (preview.numbers[i] - 50) * 0.04;
        EXPECT_GE(preview.times[i], due - 0.001);
    }
    EXPECT_EQ(preview.soundFrames, 48000);
    EXPECT_NEAR(preview.loudest, 0.125 / 2, 0.01); // the test tone has an eighth
}

TEST(PreviewPlayer, ShowsPicturesBehindTheEndThatAFileNames) {
    Clips clips;
    Preview preview(clips.make("reordered.avi", Clips::numbered("25", 10) + " -c:v libx264 -bf 3"));
    bool hasEnded = false;
    preview.player->setEndHandler([&] { hasEnded = true; });
    preview.player->play();
    ASSERT_TRUE(spinUntil([&] { return hasEnded; }));
    std::lock_guard lock(preview.mutex);
    ASSERT_FALSE(preview.numbers.empty());
    EXPECT_EQ(preview.numbers.back(), 9);
}

TEST(PreviewPlayer, GoesOnAfterASeekAtTheEnd) {
    Preview preview(film());
    auto& player = *preview.player;
    int ends = 0;
    player.setEndHandler([&] {
        if (++ends == 3) return;
        player.seek({98, 10});
        player.play();
    });
    player.seek({98, 10});
    player.play();
    EXPECT_TRUE(spinUntil([&] { return ends == 3; }));
}

TEST(PreviewPlayer, OnlyTheLastOfManySeeksFinishes) {
    Preview preview(film());
    int finished = 0, answers = 0;
    for (int i = 0; i < 20; ++i) {
        preview.player->seek({i, 3}, [&](bool done) {
            ++answers;
            finished += done;
        });
    }
    ASSERT_TRUE(spinUntil([&] { return answers == 20; }));
    EXPECT_GE(finished, 1);
    std::lock_guard lock(preview.mutex);
    EXPECT_EQ(preview.numbers.back(), 19 * 25 / 3);
}

TEST(PreviewPlayer, AMissingFileIsAnError) {
    Preview preview("/nowhere/film.mov");
    preview.player->play();
    ASSERT_TRUE(spinUntil([&] { return bool(preview.player->error()); }));
    EXPECT_EQ(preview.player->timeControlStatus(), PreviewPlayer::Paused);
    EXPECT_EQ(preview.player->rate(), 0);
}

TEST(PreviewPlayer, GoesAtOnceAlsoWhenItsDiskIsSilent) {
    const vela::testing::SilentVolume volume;
    if (!volume.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    ASSERT_TRUE(QFile::copy(film(), volume.nearPath("film.mp4")));
    volume.stop();
    const double start = hostSeconds();
    {
        Preview preview(volume.path("film.mp4"));
        EXPECT_TRUE(preview.player->hasSound()); // nobody can tell
        preview.player->play();
    }
    EXPECT_LT(hostSeconds() - start, 30) << "a silent disk is waited for as long as it takes";
    volume.goOn();
}
