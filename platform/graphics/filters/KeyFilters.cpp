#include "platform/graphics/Filters.h"
#include "platform/graphics/PixelRows.h"
#include "platform/graphics/filters/ColorLoop.h"

#include <array>
#include <cmath>

namespace vela::filters {

namespace {

// Weights of red, green and blue.
using Weights = std::array<float, 3>;
inline float weighed(const Weights& weights, const StraightColor& c) {
    return weights[0] * c.red + weights[1] * c.green + weights[2] * c.blue;
}
inline float strongest(const StraightColor& c) {
    return std::max(std::max(c.red, c.green), c.blue);
}
// Shade is keyed nearly as light is, but dark hair and the noise of dark pixels do not count as cloth.
constexpr float darkness = 0.3f;

// A key of colour differences. For green they are green less red and green less blue, and the smaller one says how much
// of the cloth a pixel holds: nothing from yellow on, and nothing from teal on.
struct ChromaKey {
    Weights differences[2]; // each is 1 for the key
    StraightColor glow;     // what is taken away for a whole share of the key
    float light, from, slope;
};

VELA_VECTORIZED void runChromaKey(const ChromaKey& wanted, uint32_t* pixels, int count) {
    const ChromaKey k = wanted;
    changeColors(pixels, count, [&k](StraightColor c) {
        float share = std::max(0.f, std::min(weighed(k.differences[0], c), weighed(k.differences[1], c)));
        float distance = 1 - share * k.light / (strongest(c) + darkness);
        float clear = 1 - unit((distance - k.from) * k.slope);
        // Squared, so that a glow on a white shirt makes no hole in it.
        return StraightColor{c.red - share * k.glow.red, c.green - share * k.glow.green, c.blue - share * k.glow.blue,
                             c.alpha * (1 - clear * clear)};
    });
}

class ChromaKeyFilter : public PixelFilter {
public:
    explicit ChromaKeyFilter(const ChromaKey& key) : key_(key) {}
    void run(uint32_t* pixels, int count, int, int) const override { runChromaKey(key_, pixels, count); }

private:
    const ChromaKey key_;
};

// The difference that is 0 for greys and for the hue of that sixth of the colour wheel, and 1 for the key.
Weights differenceFrom(int sixth, const StraightColor& key) {
    static constexpr Weights vanishing[] = {{0, 1, -1}, {1, -1, 0}, {1, 0, -1}}; // for red, yellow, green; and opposite
    Weights weights = vanishing[sixth % 3];
    const float ofKey = weighed(weights, key);
    for (float& weight : weights) weight /= ofKey;
    return weights;
}

VELA_VECTORIZED void runGreyKey(float grey, float from, float to, uint32_t* pixels, int count) {
    changeColors(pixels, count, [=](StraightColor c) {
        c.alpha *= softStep(from, to,
                            strongest({std::abs(c.red - grey), std::abs(c.green - grey), std::abs(c.blue - grey), 1}));
        return c;
    });
}

// For a key without hue, which has no glow either.
class GreyKeyFilter : public PixelFilter {
public:
    GreyKeyFilter(float grey, float from, float to) : grey_(grey), from_(from), to_(to) {}
    void run(uint32_t* pixels, int count, int, int) const override { runGreyKey(grey_, from_, to_, pixels, count); }

private:
    const float grey_, from_, to_;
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
    const StraightColor key{color.redF(), color.greenF(), color.blueF(), 1};
    // What holds nothing of the key lies at a distance of 1, and stays whatever is asked.
    const float from = std::min(float(tolerance), 0.99f), to = std::min(float(tolerance + softness), 1.f);
    const float grey = std::min({key.red, key.green, key.blue}), taken = float(spill);
    if (strongest(key) - grey < 0.03f) return std::make_shared<GreyKeyFilter>(grey, from / 4, to / 4);
    const int sixth = int(std::lround(color.hsvHueF() * 6));
    return std::make_shared<ChromaKeyFilter>(
        ChromaKey{.differences = {differenceFrom(sixth + 5, key), differenceFrom(sixth + 1, key)},
                  .glow = {(key.red - grey) * taken, (key.green - grey) * taken, (key.blue - grey) * taken, 0},
                  .light = strongest(key) + darkness,
                  .from = from,
                  .slope = 1 / std::max(to - from, 1e-3f)});
}

FilterRef lumaKey(double low, double high, bool inverted) {
    return std::make_shared<LumaKeyFilter>(low, high, inverted);
}

FilterRef mask(const Image& mask, MaskBy by) {
    return std::make_shared<MaskFilter>(mask, by);
}

} // namespace vela::filters
