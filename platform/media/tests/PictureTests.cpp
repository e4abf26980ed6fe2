#include "Clips.h"
#include "platform/media/AssetReader.h"
#include "platform/media/live/LiveStream.h"
#include "platform/threads/HostClock.h"

#include <QFile>
#include <cmath>
#include <set>
#include <thread>

namespace vela {
namespace {

const Clips& clips() {
    static const Clips clips;
    return clips;
}

std::vector<SampleBufferRef> picturesOf(const QString& path, const MediaTime& start = MediaTime::zero()) {
    std::vector<SampleBufferRef> pictures;
    const auto asset = Asset::open(path);
    if (!asset) return pictures;
    AssetReader reader(*asset);
    reader.setTimeRange({start, MediaTime::positiveInfinity()});
    const auto output = reader.addVideoOutput(*(*asset)->firstTrack(MediaType::Video));
    EXPECT_TRUE(output && reader.startReading());
    while (auto picture = output->copyNextSampleBuffer()) pictures.push_back(picture);
    return pictures;
}

struct HdrKind {
    const char *name, *pixels;
    double white, brightest; // values of 203 and 1000 nits
};
const HdrKind hdrKinds[] = {{"arib-std-b67", "yuv420p10le", 0.75, 1}, {"smpte2084", "yuv444p12le", 0.5806, 0.7518}};

QString tags(const HdrKind& kind) {
    return QStringLiteral(",format=%1 -frames:v 1 -c:v ffv1 -color_trc %2 -color_primaries bt2020 -colorspace bt2020nc "
                          "-color_range tv")
        .arg(kind.pixels, kind.name);
}

TEST(Pictures, HighDynamicRangeLooksAsItDoesOnAnOrdinaryScreen) {
    for (const HdrKind& kind : hdrKinds) {
        // Greys above, and colours below, that change from left to right.
        const QString path =
            clips().make(QStringLiteral("%1.mkv").arg(kind.name),
                         QStringLiteral("-f lavfi -i color=s=320x64:r=25,format=gbrp,"
                                        "geq=r='17*floor(X/20)':g='if(lt(Y,32),17*floor(X/20),255-17*floor(X/20))':"
                                        "b='if(lt(Y,32),17*floor(X/20),128)',"
                                        "zscale=matrixin=gbr:transferin=bt709:primariesin=bt709:rangein=full:"
                                        "matrix=2020_ncl:transfer=%1:primaries=2020:range=limited:npl=203")
                                 .arg(kind.name) +
                             tags(kind));
        const auto pictures = picturesOf(path);
        ASSERT_EQ(pictures.size(), 1u);
        for (int i = 0; i < 16; ++i) {
            const uint8_t *grey = pictures[0]->image->row(16) + 4 * (20 * i + 10),
                          *color = pictures[0]->image->row(48) + 4 * (20 * i + 10);
            const int value = 17 * i, expected[] = {128, 255 - value, value};
            for (int part = 0; part < 3; ++part) {
                EXPECT_NEAR(grey[part], value, 20) << kind.name << " grey " << i;
                EXPECT_NEAR(color[part], expected[part], 20) << kind.name << " colour " << i << ", " << part;
            }
        }
    }
}

TEST(Pictures, LightsBrighterThanPaperAreToldApart) {
    for (const HdrKind& kind : hdrKinds) {
        const QString path = clips().make(
            QStringLiteral("ramp %1.mkv").arg(kind.name).replace(' ', '-'),
            QStringLiteral(
                "-f lavfi -i color=s=320x64:r=25,format=yuv444p10le,geq=lum='64+876*(%1+%2*X/319)':cb=512:cr=512")
                    .arg(kind.white)
                    .arg(kind.brightest - kind.white) +
                tags(kind));
        const auto pictures = picturesOf(path);
        ASSERT_EQ(pictures.size(), 1u);
        std::set<int> steps;
        int before = 0;
        for (int x = 0; x < 320; ++x) {
            const int value = pictures[0]->image->row(32)[4 * x];
            EXPECT_GE(value, before) << kind.name;
            steps.insert(before = value);
        }
        EXPECT_GE(steps.size(), 8u) << kind.name;
    }
}

// An interlaced film of a bar that moves with each field.
constexpr int step = 4, fields = 60;
QString movingBar(const QString& name, const QString& codec) {
    return clips().make(name, QStringLiteral("-f lavfi -i color=black:s=320x192:r=50,trim=end_frame=%1[a];"
                                             "color=white:s=32x192:r=50[b];[a][b]overlay=x='%2*(n-1)':shortest=1,"
                                             "interlace=bff:lowpass=off -pix_fmt yuv420p "
                                             "-flags +ildct+ilme -c:v %3")
                                  .arg(fields)
                                  .arg(step)
                                  .arg(codec));
}

// Where the bar begins; nothing when its rows are from different fields.
std::optional<int> placeOfBar(const SampleBuffer& picture) {
    std::set<int> places;
    for (int y = 60; y < 70; ++y) {
        const uint8_t* row = picture.image->row(y);
        int place = 0;
        while (place < 319 && row[4 * place] < 128) ++place;
        places.insert(place);
    }
    return *places.rbegin() - *places.begin() <= 1 ? std::optional(*places.begin()) : std::nullopt;
}

TEST(Pictures, EachFieldOfAnInterlacedFilmGivesAWholePicture) {
    for (const auto& [name, codec] : {std::pair("fields.ts", "mpeg2video -q:v 2"), {"fields.mov", "libx264 -bf 2"}}) {
        const QString path = movingBar(name, codec);
        for (const int first : {0, 21}) {
            const auto pictures = picturesOf(path, {first, 50});
            EXPECT_EQ(int(pictures.size()), fields - first) << name;
            for (size_t i = 0; i < pictures.size(); ++i) {
                const int number = first + int(i);
                EXPECT_NEAR(pictures[i]->presentationTime().seconds(), number / 50.0, 1e-4);
                EXPECT_NEAR(placeOfBar(*pictures[i]).value_or(-1), step * number, 1) << name << ", field " << number;
            }
        }
    }
}

// A file that comes as a stream, from a sender that can wait.
LiveStream feedFrom(QFile& film) {
    return {.format = "mpegts",
            .read = [&film](std::span<uint8_t> into) -> std::optional<size_t> {
                const qint64 count = film.read(reinterpret_cast<char*>(into.data()), qint64(into.size()));
                return count > 0 ? std::optional(size_t(count)) : std::nullopt;
            },
            .isStored = [] { return true; },
            .isCancelled = [] { return false; },
            .onPicture = [](const SampleBufferRef&) {},
            .onSound = [](const SampleBufferRef&) {},
            .onRemark = [](const QString&) {}};
}

TEST(Pictures, EachFieldOfAnInterlacedFeedGivesAWholePicture) {
    QFile film(movingBar("feed.ts", "mpeg2video -q:v 2"));
    ASSERT_TRUE(film.open(QIODevice::ReadOnly));
    std::vector<SampleBufferRef> pictures;
    LiveStream feed = feedFrom(film);
    feed.onPicture = [&](const SampleBufferRef& picture) { pictures.push_back(picture); };
    ASSERT_TRUE(feed.play());
    ASSERT_FALSE(pictures.empty()); // a busy machine leaves some out
    const double begin = pictures[0]->presentationTime().seconds();
    const int place = placeOfBar(*pictures[0]).value_or(-1);
    for (const SampleBufferRef& picture : pictures) {
        const double passed = (picture->presentationTime().seconds() - begin) * 50;
        EXPECT_NEAR(placeOfBar(*picture).value_or(-1), place + step * int(std::lround(passed)), 1) << passed;
    }
}

// As television sends them; else whoever is in them looks thin.
TEST(Pictures, AFeedTellsTheShapeOfItsPixels) {
    for (const auto& [name, film] :
         {std::pair("wide.ts", "color=s=320x192:r=25:d=1,setdar=16/9 -c:v libx264 -preset ultrafast"),
          {"wide-fields.ts", "color=s=320x192:r=50:d=1,interlace=lowpass=off,setdar=16/9 -flags +ildct+ilme "
                             "-c:v mpeg2video"}}) {
        QFile file(clips().make(name, QStringLiteral("-f lavfi -i %1 -pix_fmt yuv420p").arg(film)));
        ASSERT_TRUE(file.open(QIODevice::ReadOnly));
        std::vector<SampleBufferRef> pictures;
        LiveStream feed = feedFrom(file);
        feed.onPicture = [&](const SampleBufferRef& picture) { pictures.push_back(picture); };
        ASSERT_TRUE(feed.play());
        ASSERT_FALSE(pictures.empty()) << name;
        for (const SampleBufferRef& picture : pictures)
            EXPECT_EQ(picture->image->attachments.pixelAspect, QSize(16, 15)) << name;
    }
}

// Some kilobytes, each picture of which would take 150 MB.
TEST(Pictures, AFeedWithFarTooLargeOnesShowsNone) {
    QFile film(clips().make("wall.ts", "-f lavfi -i color=s=8208x4400:r=5:d=0.4 -c:v libx264 -preset ultrafast"));
    ASSERT_TRUE(film.open(QIODevice::ReadOnly));
    int pictures = 0;
    QStringList remarks;
    LiveStream feed = feedFrom(film);
    feed.onPicture = [&](const SampleBufferRef&) { ++pictures; };
    feed.onRemark = [&](const QString& remark) { remarks.append(remark); };
    (void)feed.play();
    EXPECT_EQ(pictures, 0);
    EXPECT_TRUE(remarks.join(' ').contains("8208 × 4400 are too large")) << qPrintable(remarks.join(' '));
}

// As ffmpeg hands over what it has gathered while it looked at the stream.
TEST(Pictures, ALiveFeedBeginsWithItsNewestPicture) {
    constexpr double gathered = 3; // s
    QFile film(clips().make("raw.avi", Clips::numbered("25", 150) + " -c:v rawvideo -pix_fmt bgra"));
    ASSERT_TRUE(film.open(QIODevice::ReadOnly));
    const double rate = double(film.size()) / 6, begin = hostSeconds();
    std::vector<std::pair<int, double>> pictures; // the number of each, and how old it is when it is due
    const LiveStream feed{.format = "avi",
                          .read = [&](std::span<uint8_t> into) -> std::optional<size_t> {
                              if (film.atEnd()) return std::nullopt;
                              const double sent = (gathered + hostSeconds() - begin) * rate;
                              const qint64 ready = std::min(qint64(into.size()), qint64(sent) - film.pos());
                              if (ready <= 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
                              return film.read(reinterpret_cast<char*>(into.data()), std::max<qint64>(ready, 0));
                          },
                          .isStored = [] { return false; },
                          .isCancelled = [] { return false; },
                          .onPicture =
                              [&](const SampleBufferRef& picture) {
                                  const int number = Clips::number(picture->image);
                                  const double made = begin + number / 25.0 - gathered;
                                  pictures.emplace_back(number, picture->presentationTime().seconds() - made);
                              },
                          .onSound = [](const SampleBufferRef&) {},
                          .onRemark = [](const QString&) {}};
    ASSERT_TRUE(feed.play());
    ASSERT_GT(pictures.size(), 20u);
    EXPECT_GT(pictures[0].first, 60);
    for (const auto& [number, age] : pictures) EXPECT_LT(age, gathered - 1) << number;
}

} // namespace
} // namespace vela
