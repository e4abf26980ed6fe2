#include "platform/graphics/Canvas.h"
#include "platform/graphics/Filters.h"
#include "platform/graphics/PixelRows.h"
#include "platform/graphics/filters/ColorLoop.h"

#include <cmath>

namespace vela::filters {

namespace {

class CropFilter : public Filter {
public:
    explicit CropFilter(const QRect& area) : area_(area.normalized()) {}
    QRect extent(const QRect& input) const override { return input & area_; }
    bool keepsOpaque() const override { return true; }
    Raster apply(const Raster& input) const override { return Image(input).cropped(area_).raster(); }

private:
    const QRect area_;
};

// Turns and mirrors about the middle, then moves the result back to where the picture began.
class TurnFilter : public Filter {
public:
    explicit TurnFilter(const QTransform& turn) : turn_(turn) {}
    QRect extent(const QRect& input) const override { return QRect(input.topLeft(), turn_.mapRect(input).size()); }
    bool keepsOpaque() const override { return true; }
    Raster apply(const Raster& input) const override {
        return Image(input).transformed(turn_).fitted(extent(input.area())).raster();
    }

private:
    const QTransform turn_;
};

class PixelateFilter : public Filter {
public:
    explicit PixelateFilter(int side) : side_(std::max(1, side)) {}
    bool keepsOpaque() const override { return true; }
    Raster apply(const Raster& input) const override {
        auto& from = *input.buffer;
        auto result = PixelBuffer::create(from.size());
        if (!result) return {};
        result->attachments.opaque = from.attachments.opaque;
        parallelFor((from.height() + side_ - 1) / side_, [&](int row) {
            for (int x = 0; x < from.width(); x += side_) {
                fillBlock(from, *result, QRect(x, row * side_, side_, side_) & QRect({}, from.size()));
            }
        });
        return {result, input.origin};
    }

private:
    static void fillBlock(const PixelBuffer& from, PixelBuffer& to, const QRect& block) {
        uint64_t sum[4] = {};
        for (int y = block.top(); y <= block.bottom(); ++y) {
            const uint8_t* row = from.row(y) + block.x() * 4;
            for (int i = 0; i < block.width() * 4; ++i) sum[i % 4] += row[i];
        }
        uint64_t count = uint64_t(block.width()) * uint64_t(block.height());
        uint32_t average = 0;
        for (int i = 0; i < 4; ++i) average |= uint32_t((sum[i] + count / 2) / count) << (8 * i);
        for (int y = block.top(); y <= block.bottom(); ++y) {
            std::fill_n(reinterpret_cast<uint32_t*>(to.row(y)) + block.x(), block.width(), average);
        }
    }

    const int side_;
};

// `x` and `y` are distances from the middle, `step` from pixel to pixel, in halves of the diagonal.
VELA_VECTORIZED void vignetteRow(uint32_t* pixels, int count, float x, float y, float step, float amount,
                                 float radius) {
    for (int i = 0; i < count; ++i) {
        float across = x + step * i;
        float light = 1 - amount * softStep(radius, 1, std::sqrt(across * across + y * y));
        uint32_t weight = uint32_t(int(light * 256 + 0.5f)), pixel = pixels[i];
        uint32_t redBlue = ((pixel & 0xff00ff) * weight + 0x800080) >> 8 & 0xff00ff;
        uint32_t green = ((pixel & 0xff00) * weight + 0x8000) >> 8 & 0xff00;
        pixels[i] = (pixel & 0xff000000) | redBlue | green;
    }
}

class VignetteFilter : public Filter {
public:
    VignetteFilter(double amount, double radius) : amount_(unit(float(amount))), radius_(float(radius)) {}
    bool keepsOpaque() const override { return true; }
    Raster apply(const Raster& input) const override {
        auto result = PixelBuffer::create(input.buffer->size());
        if (!result) return {};
        result->attachments.opaque = input.buffer->attachments.opaque;
        int width = result->width(), height = result->height();
        float step = float(2 / std::hypot(width, height));
        forRows(*result, [&](int y, uint32_t* row) {
            copyRow(row, pixelRow(*input.buffer, y), width);
            vignetteRow(row, width, (0.5f - width * 0.5f) * step, (y + 0.5f - height * 0.5f) * step, step, amount_,
                        radius_);
        });
        return {result, input.origin};
    }

private:
    const float amount_, radius_;
};

class DropShadow : public Filter {
public:
    DropShadow(const QColor& color, const QPointF& offset, double radius)
        : offset_(pixels(offset.x()), pixels(offset.y())), blur_(gaussianBlur(radius)) {
        float r = color.redF(), g = color.greenF(), b = color.blueF(), a = color.alphaF();
        silhouette_ = colorMatrix({{{0, 0, 0, 0, r}, {0, 0, 0, 0, g}, {0, 0, 0, 0, b}, {0, 0, 0, a, 0}}});
    }
    QRect extent(const QRect& input) const override { return input | blur_->extent(input).translated(offset_); }
    Raster apply(const Raster& input) const override {
        QRect area = extent(input.area());
        Image picture = Image(input);
        Canvas canvas(area.size());
        canvas.setTransform(QTransform::fromTranslate(-area.x(), -area.y()));
        canvas.drawImage(picture.filtered(silhouette_)
                             .filtered(blur_)
                             .transformed(QTransform::fromTranslate(offset_.x(), offset_.y())));
        canvas.drawImage(picture);
        return {canvas.finish(), area.topLeft()};
    }

private:
    static int pixels(double distance) {
        return std::isnan(distance) ? 0 : qRound(std::clamp(distance, -8192., 8192.));
    }

    const QPoint offset_;
    const FilterRef blur_;
    FilterRef silhouette_;
};

} // namespace

FilterRef crop(const QRect& area) {
    return std::make_shared<CropFilter>(area);
}

FilterRef mirror(Mirror direction) {
    double x = direction == Mirror::Vertical ? 1 : -1, y = direction == Mirror::Horizontal ? 1 : -1;
    return std::make_shared<TurnFilter>(QTransform::fromScale(x, y));
}

FilterRef rotate(int quarterTurns) {
    const QTransform turns[] = {{}, {0, 1, -1, 0, 0, 0}, {-1, 0, 0, -1, 0, 0}, {0, -1, 1, 0, 0, 0}};
    return std::make_shared<TurnFilter>(turns[(quarterTurns % 4 + 4) % 4]);
}

FilterRef pixelate(int side) {
    return std::make_shared<PixelateFilter>(side);
}
FilterRef vignette(double amount, double radius) {
    return std::make_shared<VignetteFilter>(amount, radius);
}
FilterRef dropShadow(const QColor& color, const QPointF& offset, double radius) {
    return std::make_shared<DropShadow>(color, offset, radius);
}

} // namespace vela::filters
