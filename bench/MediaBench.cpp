// Files against the command that a user would run instead, and searching a film against the bare decoding that it
// takes.
#include "Ratios.h"
#include "platform/media/AssetReader.h"
#include "platform/media/AudioEncoder.h"
#include "platform/media/ImageGenerator.h"
#include "platform/media/MovieWriter.h"
#include "platform/media/VideoEncoder.h"

#include <QFile>
#include <QTemporaryDir>
#include <cstdlib>
#include <cstring>
#include <random>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

using namespace vela;

namespace {

constexpr int encodedPictures = 120;
const QTemporaryDir folder;

std::string path(const char* name) {
    return folder.filePath(QString::fromLatin1(name)).toStdString();
}

void command(const std::string& arguments) {
    if (std::system(("ffmpeg -nostdin -y -loglevel error " + arguments).c_str()) != 0) std::exit(2);
}

template <typename T> T checked(Result<T> result) {
    if (result) return std::move(*result);
    std::fprintf(stderr, "%s\n", qPrintable(result.error().localizedDescription()));
    std::exit(2);
}

// The pictures and the sound lie in files, as the command needs them.
void encode(uint32_t codec) {
    MovieWriter writer(MovieWriter::Container::QuickTime);
    VideoEncoderSettings settings;
    settings.expectedFrameRate = 60;
    settings.averageBitRate = 6'000'000;
    auto video = checked(VideoEncoder::create(codec, {1920, 1080}, settings));
    auto audio = checked(AudioEncoder::create({48000, fourCharCode("aac "), 0, 0, 0, 0, 2}, 128000));
    const int videoTrack = checked(writer.addTrack(video->format()));
    const int audioTrack = checked(writer.addTrack(audio->format()));
    if (!writer.start(QString::fromStdString(path("ours.mov")))) std::exit(2);
    auto append = [&](int track, const std::vector<SampleBufferRef>& samples) {
        for (auto& sample : samples) {
            if (!writer.append(track, sample)) std::exit(2);
        }
    };
    QFile pictures(QString::fromStdString(path("pictures.raw"))), sound(QString::fromStdString(path("sound.raw")));
    if (!pictures.open(QFile::ReadOnly | QFile::Unbuffered) || !sound.open(QFile::ReadOnly)) std::exit(2);
    const auto pcm = AudioStreamDescription::interleaved(48000, 2, 32, true);
    for (int i = 0; i < encodedPictures; ++i) {
        auto picture = PixelBuffer::create({1920, 1080});
        pictures.read(reinterpret_cast<char*>(picture->bytes()), 1920 * 1080 * 4);
        picture->attachments.opaque = true;
        append(videoTrack, checked(video->encode(SampleBuffer::video(picture, {{1, 60}, {i, 60}}))));
        append(audioTrack,
               checked(audio->encode(SampleBuffer::audio(pcm, 800, sound.read(800 * 8), {i * 800, 48000}))));
    }
    append(videoTrack, checked(video->finish()));
    append(audioTrack, checked(audio->finish()));
    if (!writer.finish()) std::exit(2);
}

void decode(const AssetRef& film) {
    AssetReader reader(film);
    auto output = reader.addVideoOutput(*film->firstTrack(MediaType::Video));
    if (!output || !reader.startReading()) std::exit(2);
    while (output->copyNextSampleBuffer()) {
    }
}

// Decodes from the key frame before a time up to the picture at that time, with nothing around it.
class BareDecoder {
public:
    explicit BareDecoder(const std::string& file) {
        avformat_open_input(&file_, file.c_str(), nullptr, nullptr);
        avformat_find_stream_info(file_, nullptr);
        AVStream* stream = file_->streams[0];
        const AVCodec* codec = avcodec_find_decoder(stream->codecpar->codec_id);
        decoder_ = avcodec_alloc_context3(codec);
        avcodec_parameters_to_context(decoder_, stream->codecpar);
        decoder_->thread_count = 0;
        avcodec_open2(decoder_, codec, nullptr);
    }
    void decodeTo(double seconds) {
        const int64_t time = int64_t(seconds / av_q2d(file_->streams[0]->time_base));
        av_seek_frame(file_, 0, time, AVSEEK_FLAG_BACKWARD);
        avcodec_flush_buffers(decoder_);
        while (av_read_frame(file_, packet_) >= 0) {
            avcodec_send_packet(decoder_, packet_);
            av_packet_unref(packet_);
            while (avcodec_receive_frame(decoder_, frame_) == 0) {
                if (frame_->pts >= time) return;
            }
        }
    }

private:
    AVFormatContext* file_ = nullptr;
    AVCodecContext* decoder_ = nullptr;
    AVPacket* packet_ = av_packet_alloc();
    AVFrame* frame_ = av_frame_alloc();
};

bool compareEncoding(uint32_t codec, const std::string& commandsCodec, double limit) {
    command("-f lavfi -i testsrc2=s=1920x1080:r=60 -frames:v " + std::to_string(encodedPictures) +
            " -pix_fmt bgra -f rawvideo " + path("pictures.raw"));
    command("-f lavfi -i sine=r=48000:d=3 -ac 2 -f f32le " + path("sound.raw"));
    Ratios ratios;
    const int ours = ratios.add("encoding 1080p60 with sound", [codec] { encode(codec); });
    const int theirs = ratios.add("the command", [&] {
        command("-f rawvideo -pix_fmt bgra -s 1920x1080 -r 60 -i " + path("pictures.raw") +
                " -f f32le -ar 48000 -ac 2 -i " + path("sound.raw") + commandsCodec + " -c:a aac -b:a 128k " +
                path("theirs.mov"));
    });
    ratios.run(5);
    return ratios.atMost(ours, theirs, limit);
}

bool compareH264() {
    return compareEncoding(fourCharCode("avc1"),
                           " -pix_fmt yuv420p -c:v libx264 -preset veryfast -b:v 6M -maxrate 7200k -bufsize 12M -bf 0"
                           " -g 121",
                           1.15);
}

bool compareProRes() {
    return compareEncoding(fourCharCode("apcn"), " -pix_fmt yuv422p10 -c:v prores_aw -profile:v 2", 0.6);
}

bool compareDecoding() {
    command("-f lavfi -i testsrc2=s=1920x1080:r=60 -frames:v 300 -c:v libx264 -preset veryfast -pix_fmt yuv420p " +
            path("film.mp4"));
    const AssetRef film = checked(Asset::open(QString::fromStdString(path("film.mp4"))));
    Ratios ratios;
    const int ours = ratios.add("decoding 1080p to BGRA", [&] { decode(film); });
    const int theirs =
        ratios.add("the command", [] { command("-i " + path("film.mp4") + " -pix_fmt bgra -f null -"); });
    ratios.run(7);
    return ratios.atMost(ours, theirs, 1.15);
}

bool compareSeeking() {
    command("-f lavfi -i testsrc2=s=640x360:r=30 -t 600 -c:v libx264 -preset ultrafast -bf 2 -pix_fmt yuv420p " +
            path("long.mp4"));
    ImageGenerator generator(checked(Asset::open(QString::fromStdString(path("long.mp4")))));
    BareDecoder bare(path("long.mp4"));
    std::mt19937 random(1);
    std::vector<int> places(12);
    for (int& place : places) place = int(random() % 18000);
    Ratios ratios;
    const int ours = ratios.add("12 pictures of a ten-minute film", [&] {
        for (int place : places) checked(generator.copyImage({place, 30}));
    });
    const int theirs = ratios.add("decoding from the key frames before", [&] {
        for (int place : places) bare.decodeTo(place / 30.0);
    });
    ratios.run(7);
    return ratios.atMost(ours, theirs, 1.2);
}

} // namespace

// With a name, only that comparison.
int main(int argc, char** argv) {
    const std::pair<std::string, bool (*)()> comparisons[] = {
        {"encode", compareH264}, {"prores", compareProRes}, {"decode", compareDecoding}, {"seek", compareSeeking}};
    bool holds = true;
    for (auto& [name, compare] : comparisons) {
        if (argc < 2 || name == argv[1]) holds &= compare();
    }
    return holds ? 0 : 1;
}
