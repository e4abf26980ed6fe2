#include "Clips.h"
#include "platform/media/Asset.h"
#include "platform/media/ImageGenerator.h"

#include <QImage>
#include <future>
#include <sys/stat.h>

using namespace vela;

TEST(Asset, TellsWhatTheFileHolds) {
    Clips clips;
    const QString path =
        clips.make("clip.mov", Clips::numbered("30000/1001", 60) +
                                   " -f lavfi -i anullsrc=r=44100 -t 2.002 -c:v libx264 -c:a aac"
                                   " -metadata title=Evening -metadata artist=Nobody -metadata album=Days"
                                   " -metadata date=2019-05-04");
    auto asset = Asset::open(path);
    ASSERT_TRUE(asset) << qPrintable(asset.error().localizedDescription());
    ASSERT_EQ((*asset)->tracks().size(), 2u);
    const AssetTrack& video = (*asset)->tracks()[0];
    EXPECT_EQ(video.mediaType, MediaType::Video);
    EXPECT_EQ(video.naturalSize, QSize(320, 180));
    EXPECT_NEAR(video.nominalFrameRate, 29.97, 0.001);
    EXPECT_EQ(video.format->subtype, fourCharCode("avc1"));
    EXPECT_EQ(video.timeRange.duration, MediaTime(60 * 1001, 30000));
    EXPECT_EQ(video.orientation(), 3);
    const AssetTrack& audio = (*asset)->tracks()[1];
    EXPECT_EQ(audio.mediaType, MediaType::Audio);
    EXPECT_EQ(audio.format->audio.sampleRate, 44100);
    EXPECT_EQ(audio.format->subtype, fourCharCode("aac "));
    EXPECT_NEAR((*asset)->duration().seconds(), 2.002, 0.03);
    EXPECT_EQ((*asset)->title(), "Evening");
    EXPECT_EQ((*asset)->artist(), "Nobody");
    EXPECT_EQ((*asset)->albumName(), "Days");
    EXPECT_EQ((*asset)->year(), 2019);
}

TEST(Asset, CoverPicturesAreArtworkAndNoTrack) {
    Clips clips;
    QImage cover(40, 30, QImage::Format_RGB32);
    cover.fill(Qt::red);
    ASSERT_TRUE(cover.save(clips.path("cover.png")));
    const QString path = clips.make("song.mp3", "-f lavfi -i sine=d=1 -i " + clips.path("cover.png") +
                                                    " -map 0 -map 1 -c:v copy -disposition:v attached_pic"
                                                    " -metadata date=1987 -id3v2_version 3");
    auto asset = Asset::open(path);
    ASSERT_TRUE(asset);
    ASSERT_EQ((*asset)->tracks().size(), 1u);
    EXPECT_EQ((*asset)->tracks()[0].mediaType, MediaType::Audio);
    EXPECT_EQ((*asset)->artwork().size(), cover.size());
    EXPECT_EQ((*asset)->year(), 1987);
}

TEST(Asset, RefusesWhatIsNoMedia) {
    Clips clips;
    QFile text(clips.path("text.mov"));
    ASSERT_TRUE(text.open(QFile::WriteOnly));
    text.write("no film at all");
    text.close();
    EXPECT_FALSE(Asset::open(text.fileName()));
    EXPECT_FALSE(Asset::open(clips.path("missing.mov")));
    EXPECT_FALSE(Asset::open("http://127.0.0.1/film.mov"));
    const QString pipe = clips.path("pipe.mov");
    ASSERT_EQ(mkfifo(qPrintable(pipe), 0600), 0);
    EXPECT_FALSE(Asset::open(pipe)) << "and not only when somebody writes it";
}

// Who sends the file doesn't say which others are shown.
TEST(Asset, APlaylistInDisguiseShowsNoOtherFilm) {
    Clips clips;
    const QString film = clips.make("film.ts", Clips::numbered("25", 25) + " -c:v libx264");
    ASSERT_TRUE(Asset::open(film));
    const std::pair<const char*, QByteArray> playlists[] = {
        {"concat.mov", "ffconcat version 1.0\nfile film.ts\n"},
        {"live.mp4", "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\nfilm.ts\n#EXT-X-ENDLIST\n"}};
    for (const auto& [name, text] : playlists) {
        QFile file(clips.path(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(text) == text.size());
        file.close();
        EXPECT_FALSE(Asset::open(file.fileName())) << name;
    }
}

TEST(ImageGenerator, GivesThePictureShownAtEachTime) {
    Clips clips;
    auto asset = Asset::open(clips.make("film.mp4", Clips::numbered("30000/1001", 300) + " -c:v libx264 -bf 3 -g 100"));
    ASSERT_TRUE(asset);
    ImageGenerator generator(*asset);
    const int order[] = {0, 299, 150, 151, 149, 100, 99, 101, 7, 230, 231, 299, 0};
    std::vector<MediaTime> times;
    for (int number : order) {
        times.push_back(MediaTime(number * 1001, 30000));
        times.push_back(MediaTime(number * 1001 + 1000, 30000)); // just before the next one
    }
    std::vector<int> numbers;
    std::promise<void> done;
    generator.generateImages(times, [&](const MediaTime&, const PixelBufferRef& image, const MediaTime& actual,
                                        ImageGenerator::Result result, const Error&) {
        EXPECT_EQ(result, ImageGenerator::Result::Succeeded);
        EXPECT_EQ(actual, MediaTime(order[numbers.size() / 2] * 1001, 30000));
        numbers.push_back(Clips::number(image));
        if (numbers.size() == times.size()) done.set_value();
    });
    done.get_future().wait();
    for (size_t i = 0; i < numbers.size(); ++i) EXPECT_EQ(numbers[i], order[i / 2]);
}

TEST(ImageGenerator, TurnsPicturesUprightAndFitsThem) {
    Clips clips;
    const QString upright = clips.make("upright.mov", "-f lavfi -i testsrc=s=320x180:d=0.2 -c:v libx264 -qp 1");
    const struct {
        int rotate, orientation;
        QSize size;
    } cases[] = {{90, 2, {45, 80}}, {270, 1, {45, 80}}, {180, 4, {80, 45}}, {0, 3, {80, 45}}};
    for (auto& [rotate, orientation, size] : cases) {
        SCOPED_TRACE(rotate);
        const QString path = clips.makeTurned(QString("turned%1.mov").arg(rotate), upright, rotate);
        auto asset = Asset::open(path);
        ASSERT_TRUE(asset);
        EXPECT_EQ((*asset)->firstTrack(MediaType::Video)->orientation(), orientation);
        EXPECT_EQ((*asset)->firstTrack(MediaType::Video)->uprightSize(), size * 4);
        ImageGenerator generator(*asset);
        generator.setAppliesPreferredTrackTransform(true);
        generator.setMaximumSize({80, 80});
        auto image = generator.copyImage(MediaTime::zero());
        ASSERT_TRUE(image);
        ASSERT_EQ((*image)->size(), size);
        // The command turns pictures, too.
        const QImage expected(
            clips.make(QString("turned%1.png").arg(rotate),
                       QString("-i %1 -frames:v 1 -vf scale=%2:%3").arg(path).arg(size.width()).arg(size.height())));
        double difference = 0;
        for (int y = 0; y < size.height(); ++y) {
            for (int x = 0; x < size.width(); ++x)
                difference += std::abs(qGray(expected.pixel(x, y)) - qGray(PixelBuffer::image(*image).pixel(x, y)));
        }
        EXPECT_LT(difference / size.width() / size.height(), 8);
    }
}

TEST(ImageGenerator, AnswersCancelledRequestsOnce) {
    Clips clips;
    auto asset = Asset::open(clips.make("film.mp4", Clips::numbered("30", 300) + " -c:v libx264 -g 300"));
    ASSERT_TRUE(asset);
    ImageGenerator generator(*asset);
    std::vector<MediaTime> times;
    for (int i = 40; i > 0; --i) times.push_back(MediaTime(i, 5));
    int answers = 0, cancelled = 0;
    std::promise<void> done;
    generator.generateImages(times, [&](auto&&, auto&&, auto&&, ImageGenerator::Result result, auto&&) {
        if (answers++ == 0) generator.cancelAllImageGeneration();
        cancelled += result == ImageGenerator::Result::Cancelled;
        if (answers == 40) done.set_value();
    });
    done.get_future().wait();
    EXPECT_EQ(cancelled, 39);
    EXPECT_TRUE(generator.copyImage(MediaTime(1, 1))); // works on
}
