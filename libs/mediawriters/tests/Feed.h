// Pictures that flash and sound that beeps with them, fed to writers as fast as they take it.
#pragma once

#include "libs/mediawriters/NMMOWriter.h"

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <cmath>
#include <future>
#include <gtest/gtest.h>
#include <thread>

namespace vela {

// False when it does not come true within a time that is enough for the busiest machine.
inline bool eventually(const std::function<bool()>& condition) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

struct Feed {
    QSize size{64, 36};
    MediaTime frameDuration{1001, 30000};
    int flashEvery = 60; // frames; each flash lasts one frame, and a beep begins with it
    int rate = 48000;
    bool isNoisy = false;       // hard to compress
    bool skipsPictures = false; // saves time: only each 15th comes, and those around a flash
    int64_t frames = 0, samples = 0;

    static PixelBufferRef plain(QSize size, uint8_t value) {
        auto picture = PixelBuffer::create(size);
        for (int y = 0; y < size.height(); ++y) memset(picture->row(y), value, size_t(size.width()) * 4);
        picture->attachments.opaque = true;
        return picture;
    }
    static PixelBufferRef noise(QSize size, uint32_t seed) {
        auto picture = PixelBuffer::create(size);
        for (int y = 0; y < size.height(); ++y) {
            for (int x = 0; x < size.width() * 4; ++x) picture->row(y)[x] = uint8_t((seed = seed * 1664525 + 1) >> 24);
        }
        picture->attachments.opaque = true;
        return picture;
    }

    SampleBufferRef picture() {
        if (dark_ == nullptr) dark_ = plain(size, 0), bright_ = plain(size, 255);
        const int64_t number = frames++;
        const bool isFlash = number % flashEvery == flashEvery / 2;
        return SampleBuffer::video(isFlash   ? bright_
                                   : isNoisy ? noise(size, uint32_t(number))
                                             : dark_,
                                   {frameDuration, frameDuration * int32_t(number)});
    }
    // Up to the end of the pictures so far.
    SampleBufferRef sound() {
        const int64_t end = (frameDuration * int32_t(frames)).scaledTo(rate).value;
        const int count = int(end - samples);
        QByteArray bytes(count * 8, Qt::Uninitialized);
        auto* to = reinterpret_cast<float*>(bytes.data());
        const double period = frameDuration.seconds() * flashEvery * rate;
        const double first = frameDuration.seconds() * (flashEvery / 2) * rate;
        for (int i = 0; i < count; ++i) {
            const double since = std::fmod(double(samples + i) - first + period, period);
            to[i] = to[count + i] = since < rate * 0.05 ? float(0.8 * std::sin(since * 0.2)) : 0.f;
        }
        const MediaTime time(samples, rate);
        samples = end;
        return SampleBuffer::audio(AudioStreamDescription::planarFloat(rate, 2), count, bytes, time);
    }

    void to(NMMOWriter& writer, int pictures) {
        for (int i = 0; i < pictures; ++i) {
            while (writer.bufferedSampleCount() >= NMMOWriter::bufferedSampleLimit)
                std::this_thread::sleep_for(std::chrono::microseconds(200));
            const int64_t next = frames % flashEvery - flashEvery / 2;
            const auto sample = picture();
            if (!skipsPictures || next % 15 == 0 || std::abs(next) < 2) writer.appendSampleBuffer(sample);
            writer.appendSampleBuffer(sound());
        }
    }

private:
    PixelBufferRef dark_, bright_;
};

inline std::shared_ptr<const FormatDescription> videoFormat(uint32_t codec, QSize size = {64, 36}) {
    auto format = std::make_shared<FormatDescription>();
    format->subtype = codec;
    format->dimensions = size;
    return format;
}

inline std::shared_ptr<const FormatDescription> audioFormat(const AudioStreamDescription& audio) {
    auto format = std::make_shared<FormatDescription>();
    format->mediaType = MediaType::Audio;
    format->subtype = audio.formatId;
    format->audio = audio;
    return format;
}

inline std::shared_ptr<const FormatDescription> aac(int rate = 48000) {
    return audioFormat({double(rate), fourCharCode("aac "), 0, 0, 0, 0, 2});
}

// Starts or finishes, and waits for the answer.
inline Result<void> await(NMMOWriter& writer, void (NMMOWriter::*call)(NMMOWriter::CompletionHandler)) {
    auto promise = std::make_shared<std::promise<Result<void>>>();
    auto future = promise->get_future();
    (writer.*call)([promise](const Result<void>& result) { promise->set_value(result); });
    if (future.wait_for(std::chrono::seconds(60)) == std::future_status::ready) return future.get();
    return writerError("no answer");
}
inline Result<void> start(NMMOWriter& writer) {
    return await(writer, &NMMOWriter::startWithCompletionHandler);
}
inline Result<void> finish(NMMOWriter& writer) {
    return await(writer, &NMMOWriter::finishWithCompletionHandler);
}

class Listener : public NMMOWriterDelegate {
public:
    void writerDidFinishWithError(const Ref<NMMOWriter>&, const Error& error) override {
        std::lock_guard lock(mutex);
        errors.append(error);
    }
    void writerDidWriteBytes(const Ref<NMMOWriter>&, int64_t size) override { written = size; }
    QList<Error> all() {
        std::lock_guard lock(mutex);
        return errors;
    }

    std::atomic<int64_t> written{0};

private:
    std::mutex mutex;
    QList<Error> errors;
};

// Tests all cases at the same time, each on a thread of its own.
template <typename Cases, typename Test> void testTogether(const Cases& cases, Test test) {
    std::vector<std::thread> threads;
    for (const auto& each : cases) threads.emplace_back([&test, &each] { test(each); });
    for (auto& thread : threads) thread.join();
}

// What a command prints.
inline QString output(const QString& program, const QStringList& arguments,
                      QProcess::ProcessChannelMode channels = QProcess::SeparateChannels) {
    QProcess process;
    process.setProcessChannelMode(channels);
    process.start(program, arguments);
    if (!process.waitForFinished(60000) || process.exitCode() != 0)
        ADD_FAILURE() << qPrintable(program) << ": " << process.readAllStandardError().constData();
    return QString::fromUtf8(process.readAllStandardOutput());
}

// In seconds; 0 when there is nothing to play yet.
inline double shortestTrack(const QString& path) {
    QProcess process;
    process.start("ffprobe", {"-v", "quiet", "-show_entries", "stream=duration", "-of", "csv=p=0", path});
    process.waitForFinished(60000);
    QList<double> durations;
    for (const QByteArray& line : process.readAll().simplified().split(' ')) durations += line.toDouble();
    return *std::min_element(durations.begin(), durations.end());
}

// The start times in seconds of what is bright in a file's pictures, and loud in its sound.
struct Events {
    QList<double> flashes, beeps;
};
inline Events eventsIn(const QString& path) {
    Events events;
    QTemporaryDir folder;
    const QString soundFile = folder.filePath("sound");
    const QString shown =
        output("ffmpeg", {"-nostdin",
                          "-v",
                          "error",
                          "-copyts",
                          "-threads",
                          "1",
                          "-i",
                          path,
                          "-map",
                          "0:v",
                          "-vf",
                          "scale=2:2,format=yuv420p,signalstats,metadata=print:key=lavfi.signalstats.YAVG:file=-",
                          "-fps_mode",
                          "passthrough",
                          "-f",
                          "null",
                          "-",
                          "-map",
                          "0:a",
                          "-ac",
                          "1",
                          "-ar",
                          "8000",
                          "-af",
                          "aresample=first_pts=0",
                          "-f",
                          "f32le",
                          soundFile});
    double time = -1;
    for (const QString& line : shown.split('\n')) {
        if (const auto at = line.indexOf("pts_time:"); at >= 0) time = line.mid(at + 9).toDouble();
        if (line.startsWith("lavfi") && line.section('=', 1).toDouble() > 150) events.flashes.append(time);
    }
    QFile file(soundFile);
    EXPECT_TRUE(file.open(QFile::ReadOnly));
    const QByteArray sound = file.readAll();
    auto* samples = reinterpret_cast<const float*>(sound.constData());
    int quiet = 0;
    for (qsizetype i = 0; i < sound.size() / 4; ++i) {
        if (std::abs(samples[i]) < 0.2f) {
            ++quiet;
        } else {
            if (quiet > 800) events.beeps.append(double(i) / 8000);
            quiet = 0;
        }
    }
    return events;
}

} // namespace vela
