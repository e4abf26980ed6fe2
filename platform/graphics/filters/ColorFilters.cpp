#include "platform/graphics/Filters.h"
#include "platform/graphics/filters/ColorLoop.h"

#include <cmath>

namespace vela::filters {

namespace {

using Matrix = std::array<std::array<float, 5>, 4>;

VELA_VECTORIZED void runMatrix(const Matrix& rows, uint32_t* pixels, int count) {
    const Matrix m = rows;
    changeColors(pixels, count, [&m](StraightColor c) {
        auto row = [&](int i) {
            return m[i][0] * c.red + m[i][1] * c.green + m[i][2] * c.blue + m[i][3] * c.alpha + m[i][4];
        };
        return StraightColor{row(0), row(1), row(2), row(3)};
    });
}

class MatrixFilter : public PixelFilter {
public:
    explicit MatrixFilter(const Matrix& rows) : rows_(rows) {}
    bool keepsOpaque() const override { return rows_[3] == std::array{0.f, 0.f, 0.f, 1.f, 0.f}; }
    void run(uint32_t* pixels, int count, int, int) const override { runMatrix(rows_, pixels, count); }

private:
    const Matrix rows_;
};

// Each of the three colours by a table.
class TableFilter : public PixelFilter {
public:
    template <typename Curve> explicit TableFilter(Curve curve) {
        for (int i = 0; i < 256; ++i)
            table_[i] = uint8_t(std::lround(std::clamp(double(curve(i / 255.)), 0., 1.) * 255));
    }
    bool keepsOpaque() const override { return true; }
    void run(uint32_t* pixels, int count, int, int) const override {
        for (int i = 0; i < count; ++i) {
            uint32_t alpha = pixels[i] >> 24;
            if (alpha == 0) continue;
            uint32_t straight = alpha == 255 ? pixels[i] : qUnpremultiply(pixels[i]);
            uint32_t changed = alpha << 24 | uint32_t(table_[straight >> 16 & 255]) << 16 |
                               uint32_t(table_[straight >> 8 & 255]) << 8 | table_[straight & 255];
            pixels[i] = alpha == 255 ? changed : qPremultiply(changed);
        }
    }

private:
    std::array<uint8_t, 256> table_;
};

VELA_VECTORIZED void runThreshold(float level, uint32_t* pixels, int count) {
    changeColors(pixels, count, [level](StraightColor c) {
        float white = brightness(c) >= level - 1e-4f ? 1.f : 0.f;
        return StraightColor{white, white, white, c.alpha};
    });
}

class ThresholdFilter : public PixelFilter {
public:
    explicit ThresholdFilter(double level) : level_(float(level)) {}
    bool keepsOpaque() const override { return true; }
    void run(uint32_t* pixels, int count, int, int) const override { runThreshold(level_, pixels, count); }

private:
    const float level_;
};

VELA_VECTORIZED void runLuminanceToAlpha(uint32_t* pixels, int count) {
    changeColors(pixels, count, [](StraightColor c) { return StraightColor{1, 1, 1, c.alpha * brightness(c)}; });
}

class LuminanceToAlphaFilter : public PixelFilter {
public:
    void run(uint32_t* pixels, int count, int, int) const override { runLuminanceToAlpha(pixels, count); }
};

constexpr std::array<float, 5> sameAlpha = {0, 0, 0, 1, 0};

} // namespace

FilterRef colorMatrix(const Matrix& rows) {
    return std::make_shared<MatrixFilter>(rows);
}

FilterRef colorControls(double brightness, double contrast, double saturation) {
    float c = float(contrast), s = float(saturation), rest = (1 - s) * c;
    float offset = float(brightness) * c + 0.5f * (1 - c); // brightness first, then contrast around the middle
    float r = redShare * rest, g = greenShare * rest, b = blueShare * rest;
    return colorMatrix(
        {{{r + s * c, g, b, 0, offset}, {r, g + s * c, b, 0, offset}, {r, g, b + s * c, 0, offset}, sameAlpha}});
}

FilterRef multiply(const QColor& color) {
    float r = color.redF(), g = color.greenF(), b = color.blueF(), a = color.alphaF();
    return colorMatrix({{{r, 0, 0, 0, 0}, {0, g, 0, 0, 0}, {0, 0, b, 0, 0}, {0, 0, 0, a, 0}}});
}

FilterRef gamma(double power) {
    return std::make_shared<TableFilter>([power](double value) { return std::pow(value, power); });
}

FilterRef exposure(double stops) {
    float f = float(std::exp2(stops));
    return colorMatrix({{{f, 0, 0, 0, 0}, {0, f, 0, 0, 0}, {0, 0, f, 0, 0}, sameAlpha}});
}

FilterRef hue(double angle) {
    // A turn around the grey axis that keeps the brightness.
    float c = float(std::cos(angle * M_PI / 180)), s = float(std::sin(angle * M_PI / 180));
    float r = redShare, g = greenShare, b = blueShare;
    return colorMatrix({{{r + c * (1 - r) - s * r, g - c * g - s * g, b - c * b + s * (1 - b), 0, 0},
                         {r - c * r + s * 0.143f, g + c * (1 - g) + s * 0.140f, b - c * b - s * 0.283f, 0, 0},
                         {r - c * r - s * (1 - r), g - c * g + s * g, b + c * (1 - b) + s * b, 0, 0},
                         sameAlpha}});
}

FilterRef mono(const QColor& color, double amount) {
    float a = float(amount), rest = 1 - a;
    float tint[3] = {color.redF() * a, color.greenF() * a, color.blueF() * a};
    Matrix rows{};
    for (int i = 0; i < 3; ++i) {
        rows[i] = {tint[i] * redShare, tint[i] * greenShare, tint[i] * blueShare, 0, 0};
        rows[i][i] += rest;
    }
    rows[3] = sameAlpha;
    return colorMatrix(rows);
}

FilterRef invert() {
    return colorMatrix({{{-1, 0, 0, 0, 1}, {0, -1, 0, 0, 1}, {0, 0, -1, 0, 1}, sameAlpha}});
}

FilterRef threshold(double level) {
    return std::make_shared<ThresholdFilter>(level);
}

FilterRef posterize(int levels) {
    double steps = std::max(2, levels) - 1;
    return std::make_shared<TableFilter>([steps](double value) { return std::round(value * steps) / steps; });
}

FilterRef luminanceToAlpha() {
    return std::make_shared<LuminanceToAlphaFilter>();
}

} // namespace vela::filters
