#include "graphics/Filters.h"
#include "graphics/PixelRows.h"
#include "graphics/filters/ColorLoop.h"

#include <cmath>

namespace vela::filters {

namespace {

// Colour without brightness. Divided by the brightness it is the same in light and shade.
struct Chroma {
    float blue, red;
};
inline Chroma chromaOf(const StraightColor& c) {
    float y = brightness(c);
    return {c.blue - y, c.red - y};
}
constexpr float darkness = 0.08f; // keeps the noise of dark pixels from looking like colour

struct ChromaKey {
    Chroma key;     // at the brightness 1
    Chroma towards; // the same with length 1
    float from, to, spill, reach;
};

VELA_VECTORIZED void runChromaKey(const ChromaKey& wanted, uint32_t* pixels, int count) {
    const ChromaKey k = wanted;
    changeColors(pixels, count, [&k](StraightColor c) {
        Chroma chroma = chromaOf(c);
        float light = 1 / (brightness(c) + darkness);
        float blue = chroma.blue * light - k.key.blue, red = chroma.red * light - k.key.red;
        float opacity = softStep(k.from, k.to, std::sqrt(blue * blue + red * red) * k.reach);
        float glow = std::max(0.f, chroma.blue * k.towards.blue + chroma.red * k.towards.red) * k.spill;
        // Taking the glow away in both colour differences leaves the brightness as it is.
        float lessBlue = glow * k.towards.blue, lessRed = glow * k.towards.red;
        float green = (redShare * lessRed + blueShare * lessBlue) / greenShare;
        return StraightColor{c.red - lessRed, c.green + green, c.blue - lessBlue, c.alpha * opacity};
    });
}

class ChromaKeyFilter : public PixelFilter {
public:
    explicit ChromaKeyFilter(const ChromaKey& key) : key_(key) {}
    void run(uint32_t* pixels, int count, int, int) const override { runChromaKey(key_, pixels, count); }

private:
    const ChromaKey key_;
};

VELA_VECTORIZED void runLumaKey(float low, float high, float inverted, uint32_t* pixels, int count) {
    changeColors(pixels, count, [=](StraightColor c) {
        float opacity = softStep(low, high, brightness(c));
        c.alpha *= inverted + (1 - 2 * inverted) * opacity;
        return c;
    });
}

class LumaKeyFilter : public PixelFilter {
public:
    LumaKeyFilter(double low, double high, bool inverted) : low_(float(low)), high_(float(high)), inverted_(inverted) {}
    void run(uint32_t* pixels, int count, int, int) const override {
        runLumaKey(low_, high_, inverted_, pixels, count);
    }

private:
    const float low_, high_, inverted_;
};

class MaskFilter : public Filter {
public:
    MaskFilter(const Image& mask, MaskBy by)
        : mask_(by == MaskBy::Luminance ? mask.filtered(luminanceToAlpha()) : mask) {}

    Raster apply(const Raster& input) const override {
        PixelBufferRef mask = mask_.pixels(input.buffer->size());
        auto result = PixelBuffer::create(input.buffer->size());
        if (!mask || !result) return {};
        forRows(*result, [&](int y, uint32_t* row) {
            copyRow(row, pixelRow(*input.buffer, y), result->width());
            keepRow(row, pixelRow(*mask, y), result->width());
        });
        return {result, input.origin};
    }

private:
    const Image mask_;
};

} // namespace

FilterRef chromaKey(const QColor& color, double tolerance, double softness, double spill) {
    StraightColor wanted{color.redF(), color.greenF(), color.blueF(), 1};
    Chroma chroma = chromaOf(wanted);
    float light = 1 / (brightness(wanted) + darkness), length = std::hypot(chroma.blue, chroma.red);
    ChromaKey key{
        {chroma.blue * light, chroma.red * light}, {0, 0}, float(tolerance), float(tolerance + softness), 0, 1};
    if (length > 0.02f) { // a grey has no glow
        key.towards = {chroma.blue / length, chroma.red / length};
        key.spill = float(spill);
        key.reach = 1 / (length * light); // so that grey lies at a distance of 1
    }
    return std::make_shared<ChromaKeyFilter>(key);
}

FilterRef lumaKey(double low, double high, bool inverted) {
    return std::make_shared<LumaKeyFilter>(low, high, inverted);
}

FilterRef mask(const Image& mask, MaskBy by) {
    return std::make_shared<MaskFilter>(mask, by);
}

} // namespace vela::filters
