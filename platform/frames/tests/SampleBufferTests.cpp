#include "platform/frames/PcmSamples.h"
#include "platform/frames/SampleBuffer.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace vela;

TEST(SampleBuffer, ReadsEveryLayoutOfSound) {
    auto format = [](int channels, int bits, uint32_t more, uint32_t less = 0, int bytes = 0) {
        auto f = AudioStreamDescription::interleaved(48000, channels, bits);
        f.flags = (f.flags | more) & ~less;
        if (bytes) f.bytesPerFrame = f.bytesPerPacket = uint32_t(bytes * channels);
        return f;
    };
    using A = AudioStreamDescription;
    struct {
        const char* name;
        AudioStreamDescription format;
        QByteArray bytes; // half and minus half, for left and right
    } cases[] = {
        {"16 bit", format(2, 16, 0),
         QByteArray::fromHex("0040"
                             "00c0")},
        {"16 bit big-endian", format(2, 16, A::BigEndian),
         QByteArray::fromHex("4000"
                             "c000")},
        {"24 bit", format(2, 24, 0),
         QByteArray::fromHex("000040"
                             "0000c0")},
        {"24 bit low in 32", format(2, 24, 0, A::Packed, 4),
         QByteArray::fromHex("00004000"
                             "0000c0ff")},
        {"24 bit high in 32", format(2, 24, A::AlignedHigh, A::Packed, 4),
         QByteArray::fromHex("00000040"
                             "000000c0")},
        {"8 bit unsigned", format(2, 8, 0, A::SignedInteger),
         QByteArray::fromHex("c0"
                             "40")},
        {"32 bit planar",
         [&] {
             auto f = format(1, 32, A::Planar);
             f.channelsPerFrame = 2;
             return f;
         }(),
         QByteArray::fromHex("00000040"
                             "000000c0")},
        {"float", AudioStreamDescription::interleaved(48000, 2, 32, true),
         QByteArray::fromHex("0000003f"
                             "000000bf")},
        {"double", AudioStreamDescription::interleaved(48000, 2, 64, true),
         QByteArray::fromHex("000000000000e03f"
                             "000000000000e0bf")},
    };
    for (auto& [name, description, bytes] : cases) {
        auto buffer = SampleBuffer::audio(description, 1, bytes, MediaTime(7, 48000));
        ASSERT_TRUE(buffer) << name;
        auto planar = buffer->toPlanarFloat();
        ASSERT_TRUE(planar) << name;
        EXPECT_FLOAT_EQ(planar->channel(0)[0], 0.5f) << name;
        EXPECT_FLOAT_EQ(planar->channel(1)[0], -0.5f) << name;
        EXPECT_FALSE(planar->channel(2));
        QByteArray back(bytes.size(), 0);
        for (int c = 0; c < 2; ++c)
            writePcm(description, planar->channel(c), reinterpret_cast<uint8_t*>(back.data()) + c * bytes.size() / 2,
                     description.bytesPerFrame, 1);
        EXPECT_EQ(back.toHex(), bytes.toHex()) << name;
        EXPECT_EQ(planar->presentationTime(), MediaTime(7, 48000));
        EXPECT_FALSE(SampleBuffer::audio(description, 2, bytes, {})) << name; // too short for two frames
    }
}

TEST(PcmSamples, AreClippedWhereSoundIsTooLoud) {
    const float loud[] = {2, -2, 1, -1};
    int16_t samples[4];
    writePcm(AudioStreamDescription::interleaved(48000, 1, 16), loud, reinterpret_cast<uint8_t*>(samples), 2, 4);
    EXPECT_EQ(std::vector<int16_t>(samples, samples + 4), (std::vector<int16_t>{32767, -32768, 32767, -32768}));
}

TEST(SampleBuffer, RefusesImpossibleSound) {
    auto odd = AudioStreamDescription::interleaved(48000, 2, 16);
    odd.bytesPerFrame = 3;
    EXPECT_FALSE(SampleBuffer::audio(odd, 1, QByteArray(3, 0), {}));
    odd.bytesPerFrame = 4, odd.channelsPerFrame = 0;
    EXPECT_FALSE(SampleBuffer::audio(odd, 1, QByteArray(4, 0), {}));
    EXPECT_FALSE(SampleBuffer::video(nullptr, {}));
}
