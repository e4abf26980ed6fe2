// What a camera's full HD Motion JPEG picture costs on its way to BGRA, against FFmpeg's decoder and scaler used
// plainly.
#include "Ratios.h"
#include "platform/capture/v4l2/V4L2Unpacker.h"

#include <QProcess>
#include <ctime>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

using namespace vela;

namespace {

QByteArray cameraPicture() {
    QProcess ffmpeg;
    ffmpeg.startCommand(
        "ffmpeg -f lavfi -i testsrc2=s=1920x1080,noise=alls=8 -frames 1 -pix_fmt yuvj422p -q 4 -f mjpeg -");
    ffmpeg.waitForFinished(-1);
    return ffmpeg.readAllStandardOutput();
}

} // namespace

int main() {
    constexpr int width = 1920, height = 1080;
    const QByteArray jpeg = cameraPicture();
    V4L2Unpacker unpacker({width, height, V4L2_PIX_FMT_MJPEG});
    const std::span bytes(reinterpret_cast<const uint8_t*>(jpeg.data()), size_t(jpeg.size()));
    if (!unpacker.unpack(bytes)) qFatal("No picture");

    const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_MJPEG);
    AVCodecContext* decoder = avcodec_alloc_context3(codec);
    avcodec_open2(decoder, codec, nullptr);
    AVPacket* packet = av_packet_alloc();
    av_new_packet(packet, int(jpeg.size()));
    std::ranges::copy(bytes, packet->data);
    AVFrame* frame = av_frame_alloc();
    SwsContext* scaler = sws_getContext(width, height, AV_PIX_FMT_YUVJ422P, width, height, AV_PIX_FMT_BGRA,
                                        SWS_BILINEAR, nullptr, nullptr, nullptr);
    const auto target = PixelBuffer::create({width, height});

    Ratios ratios;
    double processor[2] = {};
    auto add = [&](const char* name, double& total, auto work) {
        return ratios.add(name, [&total, work] {
            const auto before = std::clock();
            work();
            total += double(std::clock() - before);
        });
    };
    const int theirs = add("FFmpeg", processor[0], [&] {
        uint8_t* const planes[4] = {target->bytes()};
        const int strides[4] = {target->bytesPerRow()};
        avcodec_send_packet(decoder, packet);
        avcodec_receive_frame(decoder, frame);
        sws_scale(scaler, frame->data, frame->linesize, 0, height, planes, strides);
    });
    const int ours = add("camera", processor[1], [&] { unpacker.unpack(bytes); });
    ratios.run(100);
    std::printf("processor time of all threads: camera / FFmpeg = %.2f\n", processor[1] / processor[0]);
    return ratios.atMost(ours, theirs, 1.2) ? 0 : 1;
}
