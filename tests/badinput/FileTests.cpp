// Files that came from elsewhere, and the bytes of feeds.
#include "Spoiler.h"
#include "app/base/files/HYPlaylistParser.h"
#include "platform/composition/CompositionRenderer.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/data/Json.h"
#include "platform/data/PropertyList.h"
#include "platform/media/AssetReader.h"
#include "platform/media/live/LiveStream.h"
#include "platform/testing/Testing.h"

#include <QDirIterator>
#include <QElapsedTimer>
#include <QProcess>
#include <QTemporaryDir>
#include <future>
#include <gtest/gtest.h>

namespace vela::testing {
namespace {

QList<QVariantMap> shippedCompositions() {
    QList<QVariantMap> found;
    QDirIterator files(Bundle::main().path(), {"*.qtz"}, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext())
        if (const auto read = readDictionaryFile(files.next())) found.append(*read);
    return found;
}

// What ffmpeg makes of a test picture and a tone, half a second long.
QByteArray film(const QStringList& format) {
    QProcess ffmpeg;
    ffmpeg.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    ffmpeg.start("ffmpeg", QStringList{"-v", "error", "-f", "lavfi", "-i", "testsrc=size=64x48:rate=10", "-f", "lavfi",
                                       "-i", "sine=sample_rate=48000", "-t", "0.5"} +
                               format + QStringList{"-"});
    return ffmpeg.waitForFinished() ? ffmpeg.readAllStandardOutput() : QByteArray();
}

TEST(BadFiles, PropertyLists) {
    const QVariantMap good = shippedCompositions().value(0);
    ASSERT_FALSE(good.isEmpty());
    const QByteArray lists[] = {writePropertyList(good).valueOr({}),
                                writePropertyList(good, PropertyListFormat::Xml).valueOr({})};
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        const QByteArray spoilt = spoiler.bytes(lists[spoiler.below(2)], {"<dict>", "</dict>", "&#0;", "<integer>"});
        const auto read = readPropertyList(spoilt);
        if (!read || !isPropertyList(read->root)) return;
        const auto written = writePropertyList(read->root);
        ASSERT_TRUE(written);
        const auto again = readPropertyList(*written);
        ASSERT_TRUE(again);
        EXPECT_EQ(writePropertyList(again->root).valueOr({}), *written);
    });
}

TEST(BadFiles, Json) {
    const QByteArray good = writeJson(shippedCompositions().value(0)["rootPatch"]).valueOr({});
    ASSERT_FALSE(good.isEmpty());
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        const auto read = readJson(spoiler.bytes(good.left(2000), {"[", "{", "1e999", "\\ud800", "null"}));
        EXPECT_TRUE(!read || writeJson(*read));
    });
}

TEST(BadFiles, Compositions) {
    const QList<QVariantMap> good = shippedCompositions();
    ASSERT_GT(good.size(), 10);
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        const auto composition = Composition::fromDictionary(spoiler.dictionary(spoiler.oneOf(good)));
        if (!composition) return;
        CompositionRenderer renderer(composition);
        renderer.setInputValuesWithPropertyList(spoiler.dictionary(renderer.propertyListFromInputValues()));
        for (double time : {0.0, 0.04, 1.0, 0.5}) EXPECT_TRUE(renderer.renderImage({160, 90}, time));
    });
}

TEST(BadFiles, Playlists) {
    const QTemporaryDir folder;
    const struct {
        QString name;
        QByteArray text;
        Result<QVariantList> (*parse)(const QUrl&);
    } good[] = {{"a.m3u", "#EXTM3U\n#EXTINF:123,Artist - Title\nfolder/a.mp4\n#EXTINF:-1,B\nfile:///b%20c.mov\n",
                 HYPlaylistParser::parseM3U},
                {"a.pls",
                 "[playlist]\nFile1=a.mp4\nTitle1=A\nLength1=12\nFile2=http://h/b\nNumberOfEntries=2\nVersion=2\n",
                 HYPlaylistParser::parsePLS}};
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        const auto& [name, text, parse] = spoiler.oneOf(good);
        const QString path = folder.filePath(name);
        ASSERT_TRUE(writeFileAtomically(path, spoiler.bytes(text, {"\r", "#EXTINF:", "File99999999999=", "\xff\xfe"})));
        (void)parse(QUrl::fromLocalFile(path));
    });
}

TEST(BadFiles, Films) {
    const QTemporaryDir folder;
    const QByteArray good[] = {film({"-f", "mov", "-movflags", "frag_keyframe+empty_moov", "-c:v", "mpeg4"}),
                               film({"-f", "matroska", "-c:v", "mpeg4"}), film({"-f", "avi", "-c:v", "mjpeg"}),
                               film({"-f", "wav", "-vn"})};
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        const QByteArray& chosen = spoiler.oneOf(good);
        ASSERT_FALSE(chosen.isEmpty());
        // Heads and tails tell of the rest.
        const bool isHead = spoiler.below(2) == 0;
        const QByteArray spoilt = isHead ? spoiler.bytes(chosen.left(2000)) + chosen.mid(2000)
                                         : chosen.chopped(1000) + spoiler.bytes(chosen.right(1000));
        ASSERT_TRUE(writeFileAtomically(folder.filePath("film"), spoilt));
        const auto asset = Asset::open(folder.filePath("film"));
        if (!asset) return;
        AssetReader reader(*asset);
        std::vector<std::shared_ptr<AssetReaderOutput>> outputs;
        if (auto* track = (*asset)->firstTrack(MediaType::Video)) outputs.push_back(reader.addVideoOutput(*track));
        if (auto* track = (*asset)->firstTrack(MediaType::Audio)) outputs.push_back(reader.addAudioOutput(*track));
        if (!reader.startReading()) return;
        for (const auto& output : outputs)
            for (int i = 0; output && i < 20 && output->copyNextSampleBuffer(); ++i) {
            }
    });
}

TEST(BadFiles, Feeds) {
    const struct {
        const char* format;
        QByteArray bytes;
    } good[] = {{"avi", film({"-f", "avi", "-c:v", "rawvideo", "-pix_fmt", "bgra", "-c:a", "pcm_s16le"})},
                {"mpegts", film({"-f", "mpegts", "-c:v", "mpeg2video", "-c:a", "aac"})}};
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        std::vector<std::future<void>> players; // each plays in real time
        for (int i = 0; i < 16; ++i) {
            const auto& chosen = spoiler.oneOf(good);
            const QByteArray& bytes = chosen.bytes;
            ASSERT_FALSE(bytes.isEmpty());
            const bool isHead = spoiler.below(2) == 0;
            const QByteArray spoilt = isHead ? spoiler.bytes(bytes.left(1500)) + bytes.mid(1500) : spoiler.bytes(bytes);
            players.push_back(std::async(std::launch::async, [format = chosen.format, spoilt] {
                QElapsedTimer timer;
                timer.start();
                qsizetype at = 0;
                LiveStream stream;
                stream.format = format;
                stream.isStored = [] { return true; };
                stream.patience = 1;
                stream.read = [&](std::span<uint8_t> into) -> std::optional<size_t> {
                    const qsizetype count = std::min<qsizetype>(qsizetype(into.size()), spoilt.size() - at);
                    if (count == 0) return std::nullopt;
                    std::copy_n(spoilt.begin() + at, count, into.begin());
                    at += count;
                    return size_t(count);
                };
                stream.isCancelled = [&] { return timer.elapsed() > 1000; };
                stream.onPicture = [](auto&) {};
                stream.onSound = [](auto&) { return std::nullopt; };
                stream.onRemark = [](auto&) {};
                (void)stream.play();
            }));
        }
        for (auto& player : players) player.get();
    });
}

} // namespace
} // namespace vela::testing
