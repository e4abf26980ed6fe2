#include "Clips.h"
#include "media/AssetReader.h"

#include <cmath>
#include <thread>

using namespace vela;

namespace {

Clips& clips() {
    static Clips clips;
    return clips;
}

AssetRef open(const QString& path) {
    auto asset = Asset::open(path);
    EXPECT_TRUE(asset) << qPrintable(asset.error().localizedDescription());
    return asset ? *asset : nullptr;
}

// A clip with sound that counts: each sample is its number within a second, in steps of a 16-bit sample.
const QString countingSound = QStringLiteral("-f lavfi -i aevalsrc='mod(n,32000)/32768':s=%1:d=4 -c:a pcm_s16le ");

struct Film {
    const char *name, *rate, *options;
    int count;
    MediaTime frame;
};

// Kinds of film in which a picture is easily missed: reordered, at a broken rate, with far key frames, rounded times,
// open groups, times that begin late.
const Film films[] = {
    {"plain.mp4", "25", "-c:v libx264 -bf 0 -g 25", 100, {1, 25}},
    {"reordered.mp4", "30000/1001", "-c:v libx264 -bf 3 -g 48", 120, {1001, 30000}},
    {"open.mp4", "30000/1001", "-c:v libx264 -bf 3 -g 20 -x264-params open-gop=1:scenecut=0", 100, {1001, 30000}},
    {"rounded.mkv", "30000/1001", "-c:v libx264 -bf 2 -g 40", 100, {1001, 30000}},
    {"broadcast.ts", "25", "-c:v libx264 -bf 2 -g 40", 100, {1, 25}},
    {"intra.mov", "60000/1001", "-c:v prores_ks -profile:v 2", 60, {1001, 60000}},
    {"long.mov", "50", "-c:v mpeg4 -q:v 2 -bf 2 -g 200", 150, {1, 50}},
};

QString make(const Film& film) {
    return clips().make(QString::fromLatin1(film.name),
                        Clips::numbered(QString::fromLatin1(film.rate), film.count) + ' ' + film.options);
}

} // namespace

TEST(AssetReader, GivesEveryPictureOnceInOrderAndOnTime) {
    for (const Film& film : films) {
        SCOPED_TRACE(film.name);
        auto asset = open(make(film));
        ASSERT_TRUE(asset);
        AssetReader reader(asset);
        auto output = reader.addVideoOutput(*asset->firstTrack(MediaType::Video));
        ASSERT_TRUE(output && reader.startReading());
        for (int i = 0; i < film.count; ++i) {
            auto sample = output->copyNextSampleBuffer();
            ASSERT_TRUE(sample) << i;
            ASSERT_EQ(Clips::number(sample->image), i);
            ASSERT_NEAR(sample->presentationTime().seconds(), (film.frame * i).seconds(), 1e-5);
        }
        EXPECT_FALSE(output->copyNextSampleBuffer());
        EXPECT_EQ(reader.status(), AssetReader::Status::Completed);
    }
}

TEST(AssetReader, RangesBeginAndEndAtTheExactPicture) {
    for (const Film& film : films) {
        SCOPED_TRACE(film.name);
        auto asset = open(make(film));
        ASSERT_TRUE(asset);
        for (int first : {1, 20, film.count - 7}) {
            for (bool between : {false, true}) {
                const MediaTime shift = between ? film.frame * 0.5 : MediaTime::zero();
                AssetReader reader(asset);
                reader.setTimeRange({film.frame * first + shift, film.frame * 5});
                auto output = reader.addVideoOutput(*asset->firstTrack(MediaType::Video));
                ASSERT_TRUE(output && reader.startReading());
                std::vector<int> numbers, expected;
                while (auto sample = output->copyNextSampleBuffer()) numbers.push_back(Clips::number(sample->image));
                for (int i = 0; i < (between ? 6 : 5); ++i) expected.push_back(first + i);
                EXPECT_EQ(numbers, expected) << "from " << first << (between ? " and a half" : "");
            }
        }
    }
}

TEST(AssetReader, SoundIsExactToTheSample) {
    auto asset = open(clips().make("count.wav", countingSound.arg(48000)));
    ASSERT_TRUE(asset);
    for (int first : {0, 1, 24001, 100000}) {
        AssetReader reader(asset);
        reader.setTimeRange({{first, 48000}, {20000, 48000}});
        auto output = reader.addAudioOutput(*asset->firstTrack(MediaType::Audio));
        ASSERT_TRUE(output && reader.startReading());
        int next = first;
        while (auto sample = output->copyNextSampleBuffer()) {
            ASSERT_LE(sample->sampleCount, 8192);
            ASSERT_EQ(sample->presentationTime(), MediaTime(next, 48000));
            for (int i = 0; i < sample->sampleCount; ++i, ++next) {
                ASSERT_NEAR(sample->channel(0)[i] * 32768, next % 32000, 0.6) << next;
                ASSERT_EQ(sample->channel(0)[i], sample->channel(1)[i]);
            }
        }
        EXPECT_EQ(next, first + 20000);
    }
}

// Coded and resampled sound is the same from wherever the reading begins.
TEST(AssetReader, SoundDoesNotDependOnTheStart) {
    const QString sweep = "-f lavfi -i aevalsrc='0.5*sin(300*t*t*t)':s=%1:d=4 ";
    const struct {
        const char* name;
        int rate;
        const char* options;
    } cases[] = {{"a.m4a", 44100, "-c:a aac -b:a 192k -aac_pns 0"},
                 {"b.mp3", 44100, "-c:a libmp3lame"},
                 {"c.wav", 32000, ""},
                 {"d.mov", 48000, "-c:a aac -aac_pns 0"},
                 {"e.flac", 96000, ""}};
    for (auto [name, rate, options] : cases) {
        SCOPED_TRACE(name);
        auto asset = open(clips().make(name, sweep.arg(rate) + options));
        ASSERT_TRUE(asset);
        auto read = [&](int64_t first) {
            AssetReader reader(asset);
            reader.setTimeRange({{first, 48000}, MediaTime::positiveInfinity()});
            auto output = reader.addAudioOutput(*asset->firstTrack(MediaType::Audio));
            EXPECT_TRUE(output && reader.startReading());
            std::vector<float> samples;
            while (auto sample = output->copyNextSampleBuffer())
                samples.insert(samples.end(), sample->channel(0), sample->channel(0) + sample->sampleCount);
            return samples;
        };
        const auto whole = read(0);
        EXPECT_NEAR(double(whole.size()), 4 * 48000, 1200);
        for (int i = 48000; i < 96000; i += 1000) {
            const double t = i / 48000.0;
            ASSERT_NEAR(whole[size_t(i)], 0.5 * std::sin(300 * t * t * t), 0.06) << "not in its place: " << i;
        }
        for (int first : {12345, 100003}) {
            const auto part = read(first);
            ASSERT_EQ(part.size() + size_t(first), whole.size());
            double worst = 0;
            for (size_t i = 0; i < part.size(); ++i)
                worst = std::max(worst, std::abs(double(part[i]) - double(whole[i + size_t(first)])));
            EXPECT_LT(worst, 1e-3) << "from " << first;
        }
    }
}

TEST(AssetReader, SoundThatBeginsLateIsPrecededBySilence) {
    auto asset = open(clips().make("late.mov", Clips::numbered("25", 50) + " -itsoffset 0.5 " +
                                                   countingSound.arg(48000) + "-t 2 -c:v libx264"));
    ASSERT_TRUE(asset);
    AssetReader reader(asset);
    auto output = reader.addAudioOutput(*asset->firstTrack(MediaType::Audio));
    ASSERT_TRUE(output && reader.startReading());
    std::vector<float> samples;
    while (auto sample = output->copyNextSampleBuffer())
        samples.insert(samples.end(), sample->channel(0), sample->channel(0) + sample->sampleCount);
    ASSERT_GT(samples.size(), 48000u);
    EXPECT_EQ(samples[23000], 0);
    EXPECT_NEAR(samples[24000 + 5000] * 32768, 5000, 1);
}

// A track that nobody reads holds up no other, however long the film.
TEST(AssetReader, TracksAreReadIndependently) {
    auto asset =
        open(clips().make("both.mov", Clips::numbered("25", 500) + " -f lavfi -i sine=d=20 -c:v mpeg4 -q:v 3"));
    ASSERT_TRUE(asset);
    AssetReader reader(asset);
    auto video = reader.addVideoOutput(*asset->firstTrack(MediaType::Video));
    auto audio = reader.addAudioOutput(*asset->firstTrack(MediaType::Audio));
    ASSERT_TRUE(video && audio && reader.startReading());
    int pictures = 0;
    while (auto sample = video->copyNextSampleBuffer()) EXPECT_EQ(Clips::number(sample->image), pictures++);
    EXPECT_EQ(pictures, 500);
    EXPECT_EQ(reader.status(), AssetReader::Status::Reading);
    int64_t frames = 0;
    while (auto sample = audio->copyNextSampleBuffer()) frames += sample->sampleCount;
    EXPECT_NEAR(double(frames), 20 * 48000, 2000);
    EXPECT_EQ(reader.status(), AssetReader::Status::Completed);
}

TEST(AssetReader, CancelEndsReadersOnOtherThreads) {
    auto asset =
        open(clips().make("both.mov", Clips::numbered("25", 500) + " -f lavfi -i sine=d=20 -c:v mpeg4 -q:v 3"));
    ASSERT_TRUE(asset);
    for (int round = 0; round < 10; ++round) {
        AssetReader reader(asset);
        auto video = reader.addVideoOutput(*asset->firstTrack(MediaType::Video));
        auto audio = reader.addAudioOutput(*asset->firstTrack(MediaType::Audio));
        ASSERT_TRUE(video && audio && reader.startReading());
        std::atomic<int> read = 0;
        auto pull = [&](AssetReaderOutput& output) {
            while (output.copyNextSampleBuffer()) ++read;
        };
        std::thread first(pull, std::ref(*video)), second(pull, std::ref(*audio));
        while (read < 3 * round) std::this_thread::yield();
        reader.cancelReading();
        EXPECT_EQ(reader.status(), AssetReader::Status::Cancelled);
        EXPECT_FALSE(video->copyNextSampleBuffer());
        first.join(), second.join();
    }
}

TEST(AssetReader, GivesTheFormatAskedFor) {
    auto asset = open(make(films[0]));
    ASSERT_TRUE(asset);
    for (PixelFormat format : {PixelFormat::BGRA, PixelFormat::UYVY, PixelFormat::NV12}) {
        AssetReader reader(asset);
        auto output = reader.addVideoOutput(*asset->firstTrack(MediaType::Video), format);
        ASSERT_TRUE(output && reader.startReading());
        output->copyNextSampleBuffer();
        auto sample = output->copyNextSampleBuffer();
        ASSERT_TRUE(sample);
        EXPECT_EQ(sample->image->format(), format);
        EXPECT_EQ(Clips::number(sample->image), 1);
        // Black and white stay that: rounding in the matrix must not tint or dim them.
        const auto image = PixelBuffer::bgra(sample->image);
        const auto *white = image->row(90) + 10 * 4, *black = image->row(90) + 30 * 4;
        for (int i = 0; i < 3; ++i) {
            EXPECT_GE(white[i], 253);
            EXPECT_LE(black[i], 2);
        }
    }
}
