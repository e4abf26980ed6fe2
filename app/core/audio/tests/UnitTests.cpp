#include "app/core/audio/units/HYAudioUnit.h"
#include "platform/frames/PixelBuffer.h"

#include <gtest/gtest.h>

using namespace vela;

TEST(AudioUnits, DescribeFormatsInWords) {
    auto wide = AudioStreamDescription::interleaved(44100, 2, 32);
    wide.bitsPerChannel = 24;
    wide.flags =
        AudioStreamDescription::SignedInteger | AudioStreamDescription::BigEndian | AudioStreamDescription::AlignedHigh;
    auto fixed = AudioStreamDescription::planarFloat(48000, 2);
    fixed.flags = AudioStreamDescription::SignedInteger | AudioStreamDescription::Planar | 24 << 7;
    AudioStreamDescription lossless{.sampleRate = 48000, .formatId = fourCharCode("alac"), .flags = 3};
    lossless.framesPerPacket = 4096;
    lossless.channelsPerFrame = 2;
    auto unknown = lossless;
    unknown.flags = 0;
    auto coded = lossless;
    coded.formatId = fourCharCode("aac ");
    const struct {
        AudioStreamDescription format;
        const char* words;
    } cases[] = {
        {AudioStreamDescription::planarFloat(48000, 2),
         "2ch 48000.000000Hz lpcm 32-bit little-endian float non-interleaved 4 bpf 1 fpp 4 bpp"},
        {AudioStreamDescription::interleaved(48000, 1, 8),
         "1ch 48000.000000Hz lpcm 8-bit signed integer interleaved 1 bpf 1 fpp 1 bpp"},
        {wide, "2ch 44100.000000Hz lpcm 24-bit big-endian signed integer unpacked in 4 bytes high-aligned interleaved "
               "8 bpf 1 fpp 8 bpp"},
        {fixed, "2ch 48000.000000Hz lpcm 8.24-bit little-endian signed integer non-interleaved 4 bpf 1 fpp 4 bpp"},
        {lossless, "2ch 48000.000000Hz alac 24-bit source 4096 frames/packet"},
        {unknown, "2ch 48000.000000Hz alac from UNKNOWN source bit depth 4096 frames/packet"},
        {coded, "2ch 48000.000000Hz aac  0 bits/channel 0 bytes/packet 4096 frames/packet 0 bytes/frame"}};
    for (const auto& [format, words] : cases)
        EXPECT_EQ(HYAudioUnitCreateStringFromAudioStreamBasicDescription(format), words);
}
