#include "Clips.h"
#include "platform/media/AssetReader.h"
#include "platform/media/AudioEncoder.h"
#include "platform/media/Codecs.h"
#include "platform/media/MovieWriter.h"
#include "platform/media/VideoDecoder.h"
#include "platform/media/VideoEncoder.h"
#include "platform/testing/Testing.h"

#include <QDateTime>
#include <QtEndian>
#include <cmath>

using namespace vela;

namespace {

// A picture that shows its number as Clips::number reads it.
PixelBufferRef numberedPicture(QSize size, int number) {
    auto picture = PixelBuffer::create(size);
    for (int y = 0; y < size.height(); ++y) {
        auto* row = reinterpret_cast<uint32_t*>(picture->row(y));
        for (int x = 0; x < size.width(); ++x) row[x] = number >> (x * 16 / size.width()) & 1 ? 0xffffffff : 0xff000000;
    }
    picture->attachments.opaque = true;
    return picture;
}

SampleBufferRef sound(int64_t first, int frames, int rate = 48000) {
    QByteArray bytes(frames * 8, Qt::Uninitialized);
    auto* samples = reinterpret_cast<float*>(bytes.data());
    for (int i = 0; i < frames; ++i) samples[i] = samples[frames + i] = float(0.5 * std::sin(double(first + i) * 0.05));
    return SampleBuffer::audio(AudioStreamDescription::planarFloat(rate, 2), frames, bytes, {first, rate});
}

struct Recording {
    const char* name;
    uint32_t video;
    AudioStreamDescription audio;
};

const AudioStreamDescription aac{48000, fourCharCode("aac "), 0, 0, 0, 0, 2};

// A busy disk makes a plain movie of the fragments a little after the end.
bool becomesPlain(const QString& path) {
    QFile file(path);
    const auto isPlain = [&] { return file.seek(0) && file.read(48).contains("mdat"); };
    return file.open(QFile::ReadOnly | QFile::Unbuffered) && vela::testing::spinUntil(isPlain, 120000);
}

// Two seconds at 30000/1001 with sound, handed over as an output does it. False when the container refuses.
bool record(const QString& path, const Recording& recording, int pictures = 60, bool finishes = true) {
    MovieWriter writer(MovieWriter::containerForPath(path));
    std::unique_ptr<VideoEncoder> video;
    std::unique_ptr<AudioEncoder> audio;
    int videoTrack = -1, audioTrack = -1;
    if (recording.video) {
        VideoEncoderSettings settings;
        settings.expectedFrameRate = 30 / 1.001;
        settings.averageBitRate = 2'000'000;
        auto encoder = VideoEncoder::create(recording.video, {320, 180}, settings);
        EXPECT_TRUE(encoder) << qPrintable(encoder.error().localizedDescription());
        if (!encoder) return false;
        video = std::move(*encoder);
        auto track = writer.addTrack(video->format());
        if (!track) return false;
        videoTrack = *track;
    }
    if (recording.audio.sampleRate > 0) {
        auto encoder = AudioEncoder::create(recording.audio, 64000);
        EXPECT_TRUE(encoder) << qPrintable(encoder.error().localizedDescription());
        if (!encoder) return false;
        audio = std::move(*encoder);
        auto track = writer.addTrack(audio->format());
        if (!track) return false;
        audioTrack = *track;
    }
    auto started = writer.start(path);
    EXPECT_TRUE(started) << qPrintable(started.error().localizedDescription());
    auto append = [&](int track, Result<std::vector<SampleBufferRef>> samples) {
        EXPECT_TRUE(samples);
        if (!samples) return;
        for (auto& sample : *samples) EXPECT_TRUE(writer.append(track, sample));
    };
    int64_t heard = 0;
    for (int i = 0; i < pictures; ++i) {
        const SampleTiming timing{{1001, 30000}, {i * 1001, 30000}};
        if (video) append(videoTrack, video->encode(SampleBuffer::video(numberedPicture({320, 180}, i), timing)));
        for (; audio && heard < (i + 1) * 1601; heard += 512) append(audioTrack, audio->encode(sound(heard, 512)));
    }
    if (!finishes) return true;
    if (video) append(videoTrack, video->finish());
    if (audio) append(audioTrack, audio->finish());
    auto finished = writer.finish();
    EXPECT_TRUE(finished) << qPrintable(finished.error().localizedDescription());
    EXPECT_EQ(writer.bytesWritten(), QFile(path).size());
    EXPECT_TRUE(path.endsWith("flv") || becomesPlain(path));
    return bool(finished);
}

void expectPictures(const AssetRef& asset, int count) {
    AssetReader reader(asset);
    auto output = reader.addVideoOutput(*asset->firstTrack(MediaType::Video));
    ASSERT_TRUE(output && reader.startReading());
    int number = 0;
    while (auto sample = output->copyNextSampleBuffer()) {
        ASSERT_EQ(Clips::number(sample->image), number);
        ASSERT_NEAR(sample->presentationTime().seconds(), number * 1.001 / 30, 0.0011);
        ++number;
    }
    EXPECT_EQ(number, count);
}

// The sound is that of `sound`, in its place.
void expectSound(const AssetRef& asset) {
    AssetReader reader(asset);
    auto output = reader.addAudioOutput(*asset->firstTrack(MediaType::Audio));
    ASSERT_TRUE(output && reader.startReading());
    int64_t number = 0;
    while (auto sample = output->copyNextSampleBuffer()) {
        for (int i = 0; i < sample->sampleCount; ++i, ++number) {
            if (number < 4000 || number > 80000) continue; // encoders need to settle
            ASSERT_NEAR(sample->channel(1)[i], 0.5 * std::sin(double(number) * 0.05), 0.05) << number;
        }
    }
    EXPECT_NEAR(double(number), 96096, 2048);
}

// Runs a command, its words parted by blanks, and answers all that it prints.
QByteArray run(const QString& command) {
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.startCommand(command);
    EXPECT_TRUE(process.waitForFinished(120000) && process.exitCode() == 0) << qPrintable(command);
    return process.readAll();
}

// What a viewer gets of a white picture that is encoded in another size.
void encodeWhite(uint32_t codec, QSize size, QSize encodedSize, PixelBufferRef& seen) {
    auto encoder = VideoEncoder::create(codec, encodedSize, {});
    ASSERT_TRUE(encoder);
    auto white = PixelBuffer::create(size);
    std::fill_n(white->bytes(), size_t(white->bytesPerRow()) * size.height(), 255);
    auto samples = (*encoder)->encode(SampleBuffer::video(white, {{1, 30}, {0, 30}}));
    auto rest = (*encoder)->finish();
    ASSERT_TRUE(samples && rest);
    samples->insert(samples->end(), rest->begin(), rest->end());
    auto decoder = VideoDecoder::create(*(*encoder)->format());
    ASSERT_TRUE(decoder && !samples->empty());
    auto pictures = (*decoder)->decode(samples->front());
    ASSERT_TRUE(pictures);
    if (pictures->empty()) *pictures = (*decoder)->finish();
    ASSERT_EQ(pictures->size(), 1u);
    seen = pictures->front()->image;
    ASSERT_EQ(seen->size(), encodedSize);
}

} // namespace

TEST(MovieWriter, WhatIsRecordedPlaysBack) {
    Clips clips;
    const auto pcm = AudioStreamDescription::planarFloat(48000, 2);
    const Recording recordings[] = {
        {"a.mov", fourCharCode("avc1"), aac}, {"b.mov", fourCharCode("apcn"), pcm}, {"c.mov", fourCharCode("ap4h"), {}},
        {"d.mp4", fourCharCode("hvc1"), aac}, {"e.m4v", fourCharCode("avc1"), aac}, {"f.m4a", 0, aac},
        {"g.flv", fourCharCode("avc1"), aac}, {"h.mov", fourCharCode("mp4v"), pcm}, {"j.mov", 0, pcm}};
    for (const Recording& recording : recordings) {
        SCOPED_TRACE(recording.name);
        const QString path = clips.path(QString::fromLatin1(recording.name));
        ASSERT_TRUE(record(path, recording));
        auto asset = Asset::open(path);
        ASSERT_TRUE(asset) << qPrintable(asset.error().localizedDescription());
        EXPECT_NEAR((*asset)->duration().seconds(), 2.002, 0.05);
        ASSERT_EQ((*asset)->tracks().size(), size_t((recording.video != 0) + (recording.audio.sampleRate > 0)));
        if (recording.video) {
            EXPECT_EQ((*asset)->firstTrack(MediaType::Video)->format->subtype, recording.video);
            expectPictures(*asset, 60);
        }
        // FLV has its times in milliseconds, which is not in step to the sample.
        if (recording.audio.sampleRate > 0 && !path.endsWith("flv")) expectSound(*asset);
        // The command line of FFmpeg finds nothing to complain of.
        EXPECT_EQ(run("ffmpeg -nostdin -v warning -i " + path + " -f null -").toStdString(), "");
        // The matrix goes by the size, but red is the red in which all is drawn.
        if (recording.video && recording.video != fourCharCode("mp4v")) {
            const QString colors = "ffprobe -v error -select_streams v -of csv=p=0 "
                                   "-show_entries stream=color_space,color_primaries ";
            EXPECT_TRUE(run(colors + path).contains("smpte170m,bt709"));
        }
        if (recording.video && path.endsWith("mov")) {
            EXPECT_TRUE(run("qtinfo " + path).contains("length 60 frames"));
        }
    }
}

TEST(MovieWriter, TellsEditorsWhetherAFilmHasAlpha) {
    Clips clips;
    const QString path = clips.path("a.mov");
    constexpr qsizetype depthAt = 78; // from the beginning of that name in its description
    for (const auto& [codec, depth] : {std::pair("ap4h", 32), {"apcn", 24}, {"avc1", 24}}) {
        ASSERT_TRUE(record(path, {"", qFromBigEndian<quint32>(codec), {}}));
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        const QByteArray bytes = file.readAll();
        EXPECT_EQ(qFromBigEndian<quint16>(bytes.constData() + bytes.indexOf(codec) + depthAt), depth) << codec;
    }
}

TEST(MovieWriter, TellsEditorsTheShapeOfItsPixelsAndWhenItWasRecorded) {
    Clips clips;
    for (const char* name : {"a.mov", "b.mp4"}) {
        const QString path = clips.path(name);
        const QDateTime begin = QDateTime::currentDateTimeUtc().addSecs(-1); // it tells whole ones
        ASSERT_TRUE(record(path, {"", fourCharCode("avc1"), {}}));
        const QString told = run("ffprobe -v error -of default=nw=1:nk=1 -show_entries "
                                 "stream=sample_aspect_ratio:format_tags=creation_time " +
                                 path);
        EXPECT_TRUE(told.startsWith("1:1\n")) << qPrintable(told);
        const QDateTime recorded = QDateTime::fromString(told.section('\n', 1, 1).left(19) + 'Z', Qt::ISODate);
        EXPECT_TRUE(recorded >= begin && recorded <= QDateTime::currentDateTimeUtc()) << qPrintable(told);
    }
}

TEST(MovieWriter, OtherProgramsHearItsLinearSound) {
    Clips clips;
    const QString movie = clips.path("a.mov"), heard = clips.path("heard"), copy = clips.path("copy.mov");
    const QString ffmpeg = "ffmpeg -nostdin -y -v error -i %1 -f f32le " + heard;
    const QStringList readers[] = {{ffmpeg.arg(movie)},
                                   {"gst-launch-1.0 -q filesrc location=" + movie +
                                    " ! qtdemux ! audioconvert ! audio/x-raw,format=F32LE ! " +
                                    "filesink location=" + heard},
                                   {"lqt_transcode -floataudio -ac fl32 " + movie + ' ' + copy, ffmpeg.arg(copy)}};
    for (const auto& format :
         {AudioStreamDescription::planarFloat(48000, 2), AudioStreamDescription::interleaved(48000, 2, 16),
          AudioStreamDescription::interleaved(48000, 2, 24), AudioStreamDescription::interleaved(48000, 2, 32)}) {
        ASSERT_TRUE(record(movie, {"", 0, format}));
        for (const QStringList& commands : readers) {
            SCOPED_TRACE(qPrintable(QString::number(format.bitsPerChannel) + " bits, " + commands[0]));
            QFile::remove(heard);
            for (const QString& command : commands) run(command);
            QFile file(heard);
            ASSERT_TRUE(file.open(QFile::ReadOnly));
            const QByteArray bytes = file.readAll();
            ASSERT_EQ(bytes.size() / 8, 96256);
            const auto* samples = reinterpret_cast<const float*>(bytes.constData());
            for (int i = 0; i < 96256; ++i) ASSERT_NEAR(samples[2 * i + 1], 0.5 * std::sin(i * 0.05), 1e-3) << i;
        }
    }
}

// On a slow disk it would take minutes to look at each fragment of a long recording again.
TEST(MovieWriter, NeedsNothingOfTheFileToFinishIt) {
    Clips clips;
    QFile file(clips.path("a.mov"));
    MovieWriter writer(MovieWriter::Container::QuickTime);
    auto encoder = AudioEncoder::create(AudioStreamDescription::interleaved(48000, 2, 16));
    ASSERT_TRUE(encoder && writer.addTrack((*encoder)->format()) && writer.start(file.fileName()));
    for (int i = 0; i < 20; ++i) {
        const auto samples = (*encoder)->encode(sound(i * 4800, 4800));
        for (const auto& sample : *samples) ASSERT_TRUE(writer.append(0, sample));
    }
    ASSERT_TRUE(file.open(QFile::ReadWrite | QFile::Unbuffered));
    const qsizetype fragment = file.readAll().indexOf("moof");
    ASSERT_TRUE(fragment > 0 && file.seek(fragment) && file.write("free") == 4);
    ASSERT_TRUE(writer.finish() && becomesPlain(file.fileName()));
    const auto asset = Asset::open(file.fileName());
    ASSERT_TRUE(asset);
    expectSound(*asset);
}

TEST(MovieWriter, RefusesWhatTheContainerCannotHold) {
    Clips clips;
    const auto pcm = AudioStreamDescription::interleaved(48000, 2, 8); // more bits are allowed since FFmpeg 6
    EXPECT_FALSE(record(clips.path("a.m4a"), {"", 0, pcm}));
    EXPECT_FALSE(record(clips.path("b.mp4"), {"", fourCharCode("apcn"), {}}));
    EXPECT_FALSE(record(clips.path("c.m4a"), {"", fourCharCode("avc1"), {}}));
}

TEST(MovieWriter, AFileCutOffByACrashPlays) {
    Clips clips;
    const QString path = clips.path("crash.mov");
    ASSERT_TRUE(record(path, {"", fourCharCode("avc1"), aac}, 300, false)); // ten seconds, never finished
    QFile file(path);
    ASSERT_TRUE(file.resize(file.size() - 1000));
    auto asset = Asset::open(path);
    ASSERT_TRUE(asset);
    AssetReader reader(*asset);
    auto output = reader.addVideoOutput(*(*asset)->firstTrack(MediaType::Video));
    ASSERT_TRUE(output && reader.startReading());
    int number = 0;
    while (auto sample = output->copyNextSampleBuffer()) EXPECT_EQ(Clips::number(sample->image), number++);
    EXPECT_GT(number, 150);
}

TEST(MovieWriter, AFinishedMoviePlaysWhileItIsStillLoading) {
    Clips clips;
    const QString path = clips.path("whole.mp4");
    ASSERT_TRUE(record(path, {"", fourCharCode("avc1"), aac}, 300) && becomesPlain(path));
    QFile file(path);
    ASSERT_TRUE(file.resize(file.size() * 2 / 3));
    EXPECT_TRUE(Asset::open(path));
}

TEST(MovieWriter, AFullDiskIsAnError) {
    MovieWriter writer(MovieWriter::Container::QuickTime);
    auto encoder = AudioEncoder::create(AudioStreamDescription::interleaved(48000, 2, 16));
    ASSERT_TRUE(encoder);
    auto track = writer.addTrack((*encoder)->format());
    ASSERT_TRUE(track && writer.start("/dev/full"));
    bool failed = false;
    for (int i = 0; i < 1000 && !failed; ++i) {
        auto samples = (*encoder)->encode(sound(i * 8192, 8192));
        ASSERT_TRUE(samples);
        for (auto& sample : *samples) failed |= !writer.append(*track, sample);
    }
    EXPECT_TRUE(failed);
    EXPECT_FALSE(writer.finish());
}

TEST(AudioEncoder, FillsLongGapsWithSilence) {
    auto encoder = AudioEncoder::create({48000, fourCharCode("aac "), 0, 0, 0, 0, 2});
    ASSERT_TRUE(encoder);
    MediaTime end;
    constexpr int minutes = 2;
    for (const MediaTime& time : {MediaTime::zero(), MediaTime(60 * minutes, 1)}) {
        const auto format = AudioStreamDescription::planarFloat(48000, 2);
        auto samples = (*encoder)->encode(SampleBuffer::audio(format, 4800, QByteArray(4800 * 8, 0), time));
        ASSERT_TRUE(samples);
        if (!samples->empty()) end = samples->back()->presentationTime();
    }
    EXPECT_NEAR(end.seconds(), 60 * minutes, 0.1);
}

// Such as an effect makes that gets out of hand.
TEST(AudioEncoder, GoesOnAfterSoundBeyondAllMeasure) {
    auto encoder = AudioEncoder::create(aac);
    ASSERT_TRUE(encoder);
    size_t coded = 0;
    for (int i = 0; i < 20; ++i) {
        const SampleBufferRef buffer = sound(i * 1024, 1024);
        QByteArray bytes = buffer->data;
        const float wild[] = {1e20f, -3e38f, INFINITY, NAN};
        if (i < 4) std::memcpy(bytes.data() + 400, wild + i, sizeof(float));
        const auto samples =
            (*encoder)->encode(SampleBuffer::audio(buffer->format->audio, 1024, bytes, buffer->presentationTime()));
        ASSERT_TRUE(samples) << i;
        for (const auto& sample : *samples) coded += size_t(sample->data.size());
    }
    EXPECT_GT(coded, 1000u) << "the sound is heard again";
}

TEST(AudioEncoder, KeepsSoundInItsPlaceBehindShortGaps) {
    const struct {
        int gap;       // frames, after each buffer
        int timescale; // to which times are rounded
        int tolerance; // frames
    } cases[] = {{4000, 48000, 0}, {512, 48000, 0}, {20, 48000, 96}, {0, 600, 0}};
    for (const auto [gap, timescale, tolerance] : cases) {
        auto encoder = AudioEncoder::create(AudioStreamDescription::interleaved(48000, 2, 16));
        ASSERT_TRUE(encoder);
        for (int i = 0; i < 50; ++i) {
            const MediaTime time(i * (500 + gap), 48000);
            const auto samples = (*encoder)->encode(SampleBuffer::audio(
                AudioStreamDescription::planarFloat(48000, 2), 500, QByteArray(4000, 0), time.scaledTo(timescale)));
            ASSERT_TRUE(samples && !samples->empty());
            ASSERT_NEAR(samples->back()->presentationTime().scaledTo(48000).value, time.value, tolerance) << gap;
        }
    }
}

TEST(VideoEncoder, TakesOddSizesAndKeepsThemSharp) {
    for (const char* name : {"avc1", "hvc1", "mp4v", "apcn", "ap4h"}) {
        for (const QSize size : {QSize(683, 384), QSize(320, 181)}) {
            SCOPED_TRACE(qPrintable(QStringLiteral("%1, %2 wide").arg(name).arg(size.width())));
            auto encoder = VideoEncoder::create(qFromBigEndian<quint32>(name), size, {});
            ASSERT_TRUE(encoder) << qPrintable(encoder.error().localizedDescription());
            auto squares = PixelBuffer::create(size);
            const auto isWhite = [](int x, int y) { return (x / 8 + y / 8) % 2 == 1; };
            for (int y = 0; y < size.height(); ++y) {
                for (int x = 0; x < size.width(); ++x)
                    reinterpret_cast<uint32_t*>(squares->row(y))[x] = isWhite(x, y) ? 0xffffffff : 0xff000000;
            }
            auto samples = (*encoder)->encode(SampleBuffer::video(squares, {{1, 30}, {0, 30}}));
            if (samples && samples->empty()) samples = (*encoder)->finish();
            auto decoder = VideoDecoder::create(*(*encoder)->format());
            ASSERT_TRUE(decoder && samples && !samples->empty());
            const bool isProRes = name[1] == 'p' && name[0] == 'a';
            EXPECT_TRUE(!isProRes || samples->front()->data.mid(12, 4) == "vela") << "the maker's code";
            EXPECT_TRUE(!isProRes || samples->front()->data[11] == int(name[2] == '4')) << "the version";
            auto pictures = (*decoder)->decode(samples->front());
            if (pictures && pictures->empty()) *pictures = (*decoder)->finish();
            ASSERT_TRUE(pictures && pictures->size() == 1);
            const auto image = PixelBuffer::bgra(pictures->front()->image);
            ASSERT_EQ(image->size(), isProRes ? size : QSize(size.width() & ~1, size.height() & ~1));
            int worst = 0;
            for (int y = 0; y < image->height(); ++y) {
                for (int x = 0; x < image->width(); ++x)
                    worst = std::max(worst, std::abs(image->row(y)[x * 4 + 1] - 255 * isWhite(x, y)));
            }
            EXPECT_LT(worst, 64);
        }
    }
}

TEST(VideoEncoder, KeepsItsPromises) {
    VideoEncoderSettings settings;
    settings.expectedFrameRate = 25;
    settings.averageBitRate = 1'000'000;
    settings.maxKeyFrameIntervalDuration = 1;
    settings.profileLevel = "H264_Main_4_1";
    auto encoder = VideoEncoder::create(fourCharCode("avc1"), {320, 180}, settings);
    ASSERT_TRUE(encoder);
    const QByteArray configuration = (*encoder)->format()->codecConfiguration;
    ASSERT_GT(configuration.size(), 6);
    EXPECT_EQ(configuration[0], 1);
    EXPECT_EQ(uint8_t(configuration[1]), 77); // main profile
    EXPECT_EQ(configuration[3], 41);

    auto decoder = VideoDecoder::create(*(*encoder)->format());
    ASSERT_TRUE(decoder);
    int decoded = 0;
    MediaTime lastKey = MediaTime::zero();
    double bytes[2] = {};
    auto take = [&](const std::vector<SampleBufferRef>& samples) {
        for (auto& sample : samples) {
            EXPECT_EQ(sample->timing.decodeTime, sample->presentationTime()); // nothing is reordered
            EXPECT_EQ(sample->duration(), MediaTime(1, 25));
            if (sample->isKeyFrame) {
                EXPECT_LE(sample->presentationTime() - lastKey, MediaTime(1, 1));
                lastKey = sample->presentationTime();
            }
            bytes[sample->presentationTime() >= MediaTime(12, 1)] += double(sample->data.size());
            auto pictures = (*decoder)->decode(sample);
            EXPECT_TRUE(pictures);
            for (auto& picture : *pictures) {
                EXPECT_EQ(picture->presentationTime(), MediaTime(decoded, 25));
                ++decoded;
            }
        }
    };
    srand(1);
    for (int i = 0; i < 500; ++i) {
        if (i == 250) {
            EXPECT_TRUE((*encoder)->setAverageBitRate(300'000));
        }
        auto noise = PixelBuffer::create({320, 180});
        for (int y = 0; y < 180; ++y) {
            for (int x = 0; x < 320 * 4; ++x) noise->row(y)[x] = uint8_t(x % 4 == 3 ? 255 : rand() % 32 + i % 128);
        }
        noise->attachments.opaque = true;
        auto samples = (*encoder)->encode(SampleBuffer::video(noise, {{1, 25}, {i, 25}}));
        ASSERT_TRUE(samples);
        take(*samples);
    }
    auto rest = (*encoder)->finish();
    ASSERT_TRUE(rest);
    take(*rest);
    decoded += int((*decoder)->finish().size());
    EXPECT_EQ(decoded, 500);
    EXPECT_NEAR(bytes[0] * 8 / 12, 1e6, 4e5);
    EXPECT_NEAR(bytes[1] * 8 / 8, 3e5, 1.5e5);
}

TEST(VideoEncoder, KeepsALiveRateWhateverCameBefore) {
    constexpr QSize size(320, 180);
    constexpr int rate = 30, seconds = 30, settling = 10;
    const auto grey = [&](int range) {
        auto picture = PixelBuffer::create(size);
        for (int i = 0; i < size.width() * size.height(); ++i) {
            const auto shade = uint32_t(96 + rand() % range);
            reinterpret_cast<uint32_t*>(picture->bytes())[i] = 0xff000000 | shade << 16 | shade << 8 | shade;
        }
        picture->attachments.opaque = true;
        return picture;
    };
    srand(1);
    const PixelBufferRef slide = grey(1), noise[] = {grey(64), grey(64), grey(64), grey(64), grey(64)};

    const struct {
        const char* name;
        int begin; // of the noise, in seconds
        int64_t bitRate;
    } cases[] = {{"a slide that stood still", 60, 2'000'000}, {"a line that became slow", 1, 1'000'000}};
    for (const auto& [name, begin, bitRate] : cases) {
        SCOPED_TRACE(name);
        auto encoder = VideoEncoder::create(fourCharCode("avc1"), size,
                                            {.averageBitRate = 2'000'000, .expectedFrameRate = rate, .lowDelay = true});
        ASSERT_TRUE(encoder);
        const auto encode = [&](const PixelBufferRef& picture, int number) {
            const auto samples = (*encoder)->encode(SampleBuffer::video(picture, {{1, rate}, {number, rate}}));
            EXPECT_TRUE(samples && samples->size() == 1);
            return samples && !samples->empty() ? 8 * double(samples->front()->data.size()) : 0;
        };
        for (int i = 0; i < begin * rate; ++i) encode(slide, i);
        EXPECT_TRUE((*encoder)->setAverageBitRate(bitRate));
        double bits = 0;
        for (int i = 0; i < seconds * rate; ++i) {
            const double coded = encode(noise[size_t(i) % std::size(noise)], begin * rate + i);
            if (i >= settling * rate) bits += coded;
        }
        const double measured = bits / (seconds - settling);
        EXPECT_LT(measured, 1.1 * double(bitRate));
        EXPECT_GT(measured, 0.8 * double(bitRate));
    }
}

TEST(VideoEncoder, FitsOtherSizesOnBlack) {
    for (uint32_t codec : {fourCharCode("avc1"), fourCharCode("apcn")}) {
        PixelBufferRef picture;
        ASSERT_NO_FATAL_FAILURE(encodeWhite(codec, {100, 100}, {320, 180}, picture));
        EXPECT_LT(picture->row(90)[60 * 4], 20);
        EXPECT_GT(picture->row(90)[80 * 4], 235);
        EXPECT_GT(picture->row(178)[230 * 4], 235);
        EXPECT_LT(picture->row(90)[260 * 4], 20);
    }
}

// As half of a wide picture in standard definition.
TEST(VideoEncoder, DrawsNoBlackLineBesideAPictureThatNearlyFits) {
    PixelBufferRef picture;
    ASSERT_NO_FATAL_FAILURE(encodeWhite(fourCharCode("avc1"), {854, 480}, {426, 240}, picture));
    EXPECT_GT(picture->row(239)[200 * 4], 235);
    EXPECT_GT(picture->row(120)[425 * 4], 235);
}

TEST(VideoEncoder, KeepsAlphaWhereTheCodecHasIt) {
    auto encoder = VideoEncoder::create(fourCharCode("ap4h"), {64, 64}, {});
    ASSERT_TRUE(encoder);
    auto picture = PixelBuffer::create({64, 64});
    for (int y = 0; y < 64; ++y) std::fill_n(reinterpret_cast<uint32_t*>(picture->row(y)), 64, 0x80400000u); // half red
    auto samples = (*encoder)->encode(SampleBuffer::video(picture, {{1, 30}, {0, 30}}));
    auto rest = (*encoder)->finish();
    ASSERT_TRUE(samples && rest);
    samples->insert(samples->end(), rest->begin(), rest->end());
    auto decoder = VideoDecoder::create(*(*encoder)->format());
    ASSERT_TRUE(decoder && !samples->empty());
    auto pictures = (*decoder)->decode(samples->front());
    ASSERT_TRUE(pictures);
    if (pictures->empty()) *pictures = (*decoder)->finish();
    ASSERT_EQ(pictures->size(), 1u);
    const auto image = PixelBuffer::bgra(pictures->front()->image);
    EXPECT_NEAR(image->row(32)[32 * 4 + 3], 0x80, 3);
    EXPECT_NEAR(image->row(32)[32 * 4 + 2], 0x40, 4);
}

TEST(Codecs, OffersWhatRecordingsNeed) {
    const auto& all = installedVideoEncoders();
    for (uint32_t type : {fourCharCode("avc1"), fourCharCode("hvc1"), fourCharCode("ap4h"), fourCharCode("apcn")})
        EXPECT_NE(std::find(all.begin(), all.end(), type), all.end()) << type;
}
