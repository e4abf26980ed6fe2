#include "Broadcast.h"
#include "app/kinds/media/playlists/HYPlaylistSource.h"

#include <complex>

namespace vela::testing {
namespace {

constexpr int slice = 240; // samples: 5 ms

struct PlaylistBroadcast : Broadcast {
    Ref<HYPlaylistSource> playlistOf(const QStringList& paths) {
        newShow({320, 180}, {1, 30});
        const auto source = make<HYPlaylistSource>(show);
        for (const QString& path : paths) source->addFilesToPlaylist({QUrl::fromLocalFile(path)}, paths.size());
        show->sourceRepository->insertSource(source);
        return source;
    }
    // From before it begins to after its end.
    QString record(const Ref<HYPlaylistSource>& source) {
        const auto recording = addRecording(*show, folder.path(), "list.mov");
        // Only the joins are judged, not an encoder of 64 kbit/s.
        static_cast<HYRecordSettings&>(*recording->settings()).streamAdvancedSettings->audioDataSettings->audioCodec =
            HYAudioEncoderSettings::linearPCM;
        const auto layer = addLayer(*show, "singlevideo");
        layer->editSetting()->setSource(source, "hyIn_VideoSourceAImage");
        startShow();
        EXPECT_TRUE(runs(*recording, 3));
        layer->changeLiveSetting(layer->editSetting());
        EXPECT_TRUE(eventually([&] { return source->playlist().last()->activeInCurrentPlaylist(); }));
        EXPECT_TRUE(eventually([&] { return source->remainingTime() == 0; }) && runs(*recording, 6));
        stopShow();
        return folder.filePath("list.mov");
    }
    // The amplitude at that pitch, or without one of all there is, slice by slice.
    static QList<double> levels(const QString& path, int frequency = 0) {
        const QByteArray bytes = outputOf("ffmpeg -v fatal -i " + path + " -vn -af pan=1c|c0=c0 -ar 48000 -f f32le -");
        const auto* samples = reinterpret_cast<const float*>(bytes.constData());
        QList<double> levels;
        for (qsizetype at = 0; at + slice <= bytes.size() / 4; at += slice) {
            std::complex<double> sum;
            double power = 0;
            for (int i = 0; i < slice; ++i) {
                const double sample = samples[at + i];
                sum += sample * std::polar(1.0, 2 * M_PI * frequency * i / 48000);
                power += sample * sample;
            }
            levels.append(frequency ? 2 * std::abs(sum) / slice : std::sqrt(2 * power / slice));
        }
        return levels;
    }
};

TEST_F(PlaylistBroadcast, FilmsOfAllKindsJoinWithoutABlackFrameOrAHole) {
    const struct {
        const char *name, *picture, *soundRate, *codecs;
    } films[] = {{"a.mp4", "0x505050:s=1280x720:r=25", "48000", "-c:v libx264 -preset veryfast -c:a aac"},
                 {"b.mov", "0x787878:s=640x480:r=60", "44100", "-c:v mjpeg -c:a pcm_s16le"},
                 {"c.mkv", "0xa0a0a0:s=180x320:r=24", "96000", "-c:v libvpx -c:a flac"},
                 {"d.mov", "0xc8c8c8:s=320x180:r=30", "48000", "-c:v prores -c:a pcm_s24le"},
                 {"e.webm", "0xf0f0f0:s=480x270:r=50", "48000", "-c:v libvpx -c:a libopus"}};
    QStringList paths; // their sound ends a moment before the pictures, as it does in most films
    for (const auto& [name, picture, soundRate, codecs] : films)
        paths.append(clips.make(
            name, QStringLiteral("-f lavfi -i color=%1:d=2 -f lavfi -i aevalsrc=sin(2000*PI*t)/2:s=%2:d=1.97 "
                                 "-ac 2 %3")
                      .arg(picture, soundRate, codecs)));
    paths.insert(2, folder.filePath("missing.mov"));
    const QString recorded = record(playlistOf(paths));

    QString seen; // a digit for each film, in its middle; the layer fades in and out
    for (const QByteArray& row : greyRows(recorded, 9)) seen += QChar('0' + (uint8_t(row[4]) + 20) / 40);
    EXPECT_TRUE(QRegularExpression("^[01]*2+3+4+5+6+[0-5]*$").match(seen).hasMatch()) << qPrintable(seen);

    const QList<double> tone = levels(recorded);
    const auto isFull = [most = std::ranges::max(tone)](double level) { return level > 0.7 * most; };
    const auto first = std::ranges::find_if(tone, isFull),
               end = std::find_if(tone.rbegin(), tone.rend(), isFull).base();
    EXPECT_GT(end - first, 9 * 200);
    for (auto level = first; level < end; ++level)
        EXPECT_TRUE(isFull(*level)) << 5 * (level - first) << " ms: " << *level;
}

TEST_F(PlaylistBroadcast, BothSoundsAreHeardInACrossfade) {
    const auto source = playlistOf({clips.make("low.wav", "-f lavfi -i aevalsrc=sin(2000*PI*t)/4:s=48000:d=4"),
                                    clips.make("high.wav", "-f lavfi -i aevalsrc=sin(6000*PI*t)/4:s=44100:d=4")});
    source->crossfadeActive = true;
    const QString recorded = record(source);
    const QList<double> low = levels(recorded, 1000), high = levels(recorded, 3000);
    const double full = std::ranges::max(low);
    qsizetype middle = 0; // where the second becomes the louder one
    while (middle < high.size() && (high[middle] < full / 2 || high[middle] < low[middle])) ++middle;
    ASSERT_LT(middle + 100, high.size());
    for (const int offset : {-100, 0, 100}) {
        EXPECT_NEAR(low.value(middle + offset) / full, std::cbrt(0.5 - offset / 400.0), 0.07) << offset;
        EXPECT_NEAR(high.value(middle + offset) / full, std::cbrt(0.5 + offset / 400.0), 0.07) << offset;
    }
}

} // namespace
} // namespace vela::testing
