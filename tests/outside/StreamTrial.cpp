// Streams pictures that are hard to compress, with a tone, to STREAM_URL for STREAM_SECONDS: 4500 kbit/s at a constant
// rate. Each second it tells the rate that the encoder has, what waits, and how many pictures were left out so far.

#include "libs/mediawriters/rtmp/NMMORTMPWriter.h"
#include "libs/mediawriters/rtmp/RtmpStream.h"
#include "libs/mediawriters/tests/Feed.h"

#include <iostream>

using namespace vela;

TEST(Stream, GoesOn) {
    constexpr QSize size(640, 360);
    const auto writer = NMMORTMPWriter::create(QUrl(qEnvironmentVariable("STREAM_URL")));
    ASSERT_TRUE(writer);
    const auto listener = std::make_shared<Listener>();
    VideoEncoderSettings settings;
    settings.constantBitRate = 4'500'000;
    settings.maxKeyFrameIntervalDuration = 2;
    settings.expectedFrameRate = 30;
    (*writer)->setDelegate(listener, {});
    (*writer)->setVideoFormatDescription(videoFormat(fourCharCode("avc1"), size));
    (*writer)->setVideoEncoderSettings(settings);
    (*writer)->setAudioFormatDescription(aac());
    (*writer)->setAudioEncoderSettings({128000});
    ASSERT_TRUE(start(**writer));

    QList<PixelBufferRef> pictures;
    for (uint32_t seed = 0; seed < 40; ++seed) pictures.append(Feed::noise(size, seed));
    Feed sound;
    sound.frameDuration = {1, 30};
    sound.flashEvery = 30;
    const auto& measured = (*writer)->statisticsDictionary();
    auto next = Clock::now();
    for (int frame = 0; frame < 30 * qEnvironmentVariableIntValue("STREAM_SECONDS"); ++frame) {
        (*writer)->appendSampleBuffer(
            SampleBuffer::video(pictures[frame % pictures.size()], {MediaTime(1, 30), MediaTime(frame, 30)}));
        ++sound.frames;
        (*writer)->appendSampleBuffer(sound.sound());
        std::this_thread::sleep_until(next += std::chrono::microseconds(33333));
        if (frame % 30 != 29) continue;
        std::cout << frame / 30 << ' ' << measured.NSUIntergerForKey(kNMMOStatisticStreamCurrentAvarageBitRate) / 1000
                  << ' ' << (*writer)->writer()->waitingBytes() / 125 << ' '
                  << measured.NSUIntergerForKey(kNMMOStatisticEncoderOutputDroppedFrames) << std::endl;
    }
    EXPECT_TRUE(finish(**writer));
    EXPECT_TRUE(listener->all().isEmpty());
}
