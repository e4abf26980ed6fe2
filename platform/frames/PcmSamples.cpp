#include "platform/frames/PcmSamples.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace vela {

namespace {

// How one sample lies in memory.
struct Layout {
    int bytes, bits;
    bool bigEndian, isFloat, isSigned;
    int shift; // brings the highest bit of the sample to the highest of 64

    explicit Layout(const AudioStreamDescription& format)
        : bytes(pcmSampleBytes(format)),
          bits(int(format.bitsPerChannel)),
          bigEndian(format.flags & AudioStreamDescription::BigEndian),
          isFloat(format.isFloat()),
          isSigned(format.flags & AudioStreamDescription::SignedInteger),
          shift(64 - (format.flags & AudioStreamDescription::AlignedHigh ? bytes * 8 : bits)) {}

    bool is(bool wantsFloat, int wantedBytes) const {
        return isFloat == wantsFloat && bytes == wantedBytes && bits == bytes * 8 && !bigEndian &&
               (isFloat || isSigned) && std::endian::native == std::endian::little;
    }

    float read(const uint8_t* at) const {
        uint64_t sample = 0;
        for (int i = 0; i < bytes; ++i) sample |= uint64_t(at[bigEndian ? bytes - 1 - i : i]) << (8 * i);
        if (isFloat) return bytes == 4 ? std::bit_cast<float>(uint32_t(sample)) : float(std::bit_cast<double>(sample));
        sample <<= shift;
        if (!isSigned) sample ^= uint64_t(1) << 63;
        return float(double(int64_t(sample)) * 0x1p-63);
    }

    void write(float value, uint8_t* at) const {
        uint64_t sample;
        if (isFloat) {
            sample = bytes == 4 ? std::bit_cast<uint32_t>(value) : std::bit_cast<uint64_t>(double(value));
        } else {
            const double full = std::ldexp(1.0, bits - 1);
            if (std::isnan(value)) value = 0;
            sample = uint64_t(int64_t(std::clamp(std::nearbyint(value * full), -full, full - 1))) << (64 - bits);
            if (!isSigned) sample ^= uint64_t(1) << 63;
            // Keeps the sign in the padding above a low sample.
            sample = isSigned ? uint64_t(int64_t(sample) >> shift) : sample >> shift;
        }
        for (int i = 0; i < bytes; ++i) at[bigEndian ? bytes - 1 - i : i] = uint8_t(sample >> (8 * i));
    }
};

template <typename T> T load(const uint8_t* at) {
    T value;
    std::memcpy(&value, at, sizeof(T));
    return value;
}

} // namespace

int pcmSampleBytes(const AudioStreamDescription& format) {
    if (!format.isPcm() || format.channelsPerFrame == 0 || format.bitsPerChannel == 0) return 0;
    uint32_t together = format.isPlanar() ? 1 : format.channelsPerFrame;
    uint32_t bytes = format.bytesPerFrame / together;
    bool fits = bytes * together == format.bytesPerFrame && bytes * 8 >= format.bitsPerChannel && bytes <= 8;
    if (format.isFloat())
        fits = fits && (bytes == 4 || bytes == 8) && format.bitsPerChannel == bytes * 8;
    else
        fits = fits && bytes <= 4;
    return fits ? int(bytes) : 0;
}

void readPcm(const AudioStreamDescription& format, const uint8_t* from, size_t step, float* to, size_t count) {
    const Layout layout(format);
    if (layout.is(true, 4)) {
        for (size_t i = 0; i < count; ++i) to[i] = load<float>(from + i * step);
    } else if (layout.is(false, 2)) {
        for (size_t i = 0; i < count; ++i) to[i] = float(load<int16_t>(from + i * step)) * 0x1p-15f;
    } else {
        for (size_t i = 0; i < count; ++i) to[i] = layout.read(from + i * step);
    }
}

void writePcm(const AudioStreamDescription& format, const float* from, uint8_t* to, size_t step, size_t count) {
    const Layout layout(format);
    if (layout.is(true, 4)) {
        for (size_t i = 0; i < count; ++i) std::memcpy(to + i * step, from + i, sizeof(float));
    } else {
        for (size_t i = 0; i < count; ++i) layout.write(from[i], to + i * step);
    }
}

} // namespace vela
