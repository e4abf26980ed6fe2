#pragma once

#include <QString>
#include <QVariantMap>
#include <cstdint>

namespace vela {

// The layout of linear PCM or of a coded stream of sound. Exactly 40 bytes: it is stored and shared as it is.
struct AudioStreamDescription {
    enum Flags : uint32_t { Float = 1, BigEndian = 2, SignedInteger = 4, Packed = 8, AlignedHigh = 16, Planar = 32 };

    double sampleRate = 0;
    uint32_t formatId = 0; // 'lpcm', 'aac ', …
    uint32_t flags = 0;
    uint32_t bytesPerPacket = 0, framesPerPacket = 0, bytesPerFrame = 0, channelsPerFrame = 0, bitsPerChannel = 0;
    uint32_t reserved = 0;

    // 32-bit float, one buffer for each channel: the format of all mixing.
    static AudioStreamDescription planarFloat(double sampleRate, int channels);
    static AudioStreamDescription interleaved(double sampleRate, int channels, int bits, bool isFloat = false);
    bool isPcm() const;
    bool isPlanar() const { return flags & Planar; }
    bool isFloat() const { return flags & Float; }
    bool operator==(const AudioStreamDescription&) const = default;
};
static_assert(sizeof(AudioStreamDescription) == 40);

// When a run of sound begins. Exactly 64 bytes, of which the outside reads the fields named here.
struct AudioTimeStamp {
    enum Flags : uint32_t { SampleTimeValid = 1, HostTimeValid = 2, RateScalarValid = 4 };

    double sampleTime = 0;
    uint64_t hostTime = 0;
    double rateScalar = 1; // measured rate / nominal rate
    uint64_t wordClockTime = 0;
    uint8_t smpte[24] = {};
    uint32_t flags = 0;
    uint32_t reserved = 0;
};
static_assert(sizeof(AudioTimeStamp) == 64);

} // namespace vela
