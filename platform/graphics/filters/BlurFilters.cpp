#include "platform/graphics/Canvas.h"
#include "platform/graphics/Filters.h"
#include "platform/graphics/PixelRows.h"

#include "platform/frames/Vectorized.h"

#include <cmath>

namespace vela::filters {

namespace {

constexpr int widestKernel = 4; // standard deviation from which on a smaller picture is blurred instead

// Half of a symmetric kernel: the middle, then the weights outwards. All weights together make 65536.
std::vector<uint16_t> gaussianKernel(double deviation) {
    int reach = std::max(1, int(std::ceil(deviation * 3)));
    std::vector<double> weights;
    double sum = 0;
    for (int i = 0; i <= reach; ++i) {
        weights.push_back(std::exp(-i * i / (2 * deviation * deviation)));
        sum += weights.back() * (i ? 2 : 1);
    }
    std::vector<uint16_t> kernel;
    int rest = 65536;
    for (int i = reach; i > 0; --i) {
        kernel.insert(kernel.begin(), uint16_t(std::lround(weights[i] / sum * 65536)));
        rest -= kernel.front() * 2;
    }
    kernel.insert(kernel.begin(), uint16_t(std::min(rest, 65535)));
    return kernel;
}

// Sums are kept in 16 bits, 8 of them behind the point, because processors multiply 16 bits fastest.
inline uint16_t weighed(uint16_t value, uint16_t weight) {
    return uint16_t(uint32_t(value) * weight >> 16);
}

VELA_VECTORIZED void startSum(uint16_t* __restrict sum, const uint8_t* __restrict middle, uint16_t weight, int count) {
    for (int i = 0; i < count; ++i) sum[i] = weighed(uint16_t(middle[i] << 8), weight);
}
VELA_VECTORIZED void addRows(uint16_t* __restrict sum, const uint8_t* __restrict above, const uint8_t* __restrict below,
                             uint16_t weight, int count) {
    for (int i = 0; i < count; ++i) sum[i] += weighed(uint16_t((above[i] + below[i]) << 7), weight) * 2;
}
VELA_VECTORIZED void startSum(uint16_t* __restrict sum, const uint16_t* __restrict middle, uint16_t weight, int count) {
    for (int i = 0; i < count; ++i) sum[i] = weighed(middle[i], weight);
}
VELA_VECTORIZED void addColumns(uint16_t* __restrict sum, const uint16_t* __restrict left,
                                const uint16_t* __restrict right, uint16_t weight, int count) {
    for (int i = 0; i < count; ++i) sum[i] += weighed(uint16_t((left[i] + right[i]) >> 1), weight) * 2;
}
VELA_VECTORIZED void roundSum(uint8_t* __restrict to, const uint16_t* __restrict sum, int count) {
    for (int i = 0; i < count; ++i) to[i] = uint8_t((sum[i] + 128) >> 8);
}

// The result is larger by the margin on each side. What lies around the picture is transparent, or like its outermost
// pixels when the edges are kept.
PixelBufferRef blurred(const PixelBuffer& input, int margin, double deviation, bool keepsEdges) {
    auto result = PixelBuffer::create(input.size() + QSize(2 * margin, 2 * margin));
    if (!result) return nullptr;
    const auto kernel = gaussianKernel(deviation);
    const int reach = int(kernel.size()) - 1, width = input.width(), count = result->width() * 4;
    const std::vector<uint8_t> nothing(keepsEdges ? 0 : size_t(width) * 4);
    auto row = [&](int y) {
        if (keepsEdges) return input.row(std::clamp(y, 0, input.height() - 1));
        return y < 0 || y >= input.height() ? nothing.data() : input.row(y);
    };
    forRows(*result, [&](int y, uint32_t* to) {
        thread_local std::vector<uint16_t> columns, sum;
        columns.assign(size_t(result->width() + 2 * reach) * 4, 0);
        sum.resize(size_t(count));
        uint16_t* first = columns.data() + (reach + margin) * 4;
        startSum(first, row(y - margin), kernel[0], width * 4);
        for (int i = 1; i <= reach; ++i) addRows(first, row(y - margin - i), row(y - margin + i), kernel[i], width * 4);
        for (int i = 1; keepsEdges && i <= reach; ++i) {
            std::copy_n(first, 4, first - i * 4);
            std::copy_n(first + (width - 1) * 4, 4, first + (width - 1 + i) * 4);
        }
        const uint16_t* middle = columns.data() + reach * 4;
        startSum(sum.data(), middle, kernel[0], count);
        for (int i = 1; i <= reach; ++i) addColumns(sum.data(), middle - i * 4, middle + i * 4, kernel[i], count);
        roundSum(reinterpret_cast<uint8_t*>(to), sum.data(), count);
    });
    result->attachments.opaque = keepsEdges && input.attachments.opaque;
    return result;
}

class GaussianBlur : public Filter {
public:
    GaussianBlur(double radius, bool keepsEdges)
        : radius_(std::clamp(radius, 0., 2000.)),
          margin_(keepsEdges ? 0 : int(std::ceil(radius_ * 3))),
          keepsEdges_(keepsEdges) {}
    QRect extent(const QRect& input) const override { return input.adjusted(-margin_, -margin_, margin_, margin_); }
    bool keepsOpaque() const override { return keepsEdges_; }

    Raster apply(const Raster& input) const override {
        QRect area = extent(input.area());
        if (radius_ < 0.05) return input;
        if (radius_ <= widestKernel) return {blurred(*input.buffer, margin_, radius_, keepsEdges_), area.topLeft()};
        // What is blurred a lot has no detail to lose: a smaller picture looks the same.
        double factor = 1;
        while (radius_ / factor > widestKernel) factor *= 2;
        QSize size(int(std::ceil(area.width() / factor)), int(std::ceil(area.height() / factor)));
        Canvas small(size);
        small.setTransform(
            QTransform::fromTranslate(-area.x(), -area.y()) *
            QTransform::fromScale(double(size.width()) / area.width(), double(size.height()) / area.height()));
        small.drawImage(Image(input));
        PixelBufferRef picture = small.finish();
        if (picture) picture = blurred(*picture, 0, radius_ / factor, keepsEdges_);
        Canvas large(area.size());
        large.drawImage(picture, QRectF({}, area.size()), {.blend = BlendMode::Copy});
        return {large.finish(), area.topLeft()};
    }

private:
    const double radius_;
    const int margin_;
    const bool keepsEdges_;
};

VELA_VECTORIZED void addBytes(uint16_t* __restrict sum, const uint8_t* __restrict row, int count) {
    for (int i = 0; i < count; ++i) sum[i] += row[i];
}
VELA_VECTORIZED void divideSum(uint8_t* __restrict to, const uint16_t* __restrict sum, uint16_t half, uint16_t inverse,
                               int count) {
    for (int i = 0; i < count; ++i) to[i] = uint8_t(uint32_t(uint16_t(sum[i] + half)) * inverse >> 16);
}

// The average of the picture moved along a line.
class MotionBlur : public Filter {
public:
    MotionBlur(double length, double angle) {
        int count = std::clamp(int(std::ceil(std::abs(length))), 1, 128);
        for (int i = 0; i < count; ++i) {
            double way = length * ((i + 0.5) / count - 0.5);
            steps_.push_back({int(std::lround(way * std::cos(angle * M_PI / 180))),
                              int(std::lround(way * std::sin(angle * M_PI / 180)))});
        }
    }
    QRect extent(const QRect& input) const override {
        return input.translated(steps_.front()) | input.translated(steps_.back());
    }
    Raster apply(const Raster& input) const override {
        QRect from = input.area(), area = extent(from);
        auto result = PixelBuffer::create(area.size());
        if (!result) return {};
        uint16_t count = uint16_t(steps_.size());
        forRows(*result, [&](int y, uint32_t* to) {
            thread_local std::vector<uint16_t> sum;
            sum.assign(size_t(area.width()) * 4, 0);
            for (QPoint step : steps_) {
                int row = area.y() + y - step.y() - from.y();
                if (row < 0 || row >= from.height()) continue;
                int start = (from.x() + step.x() - area.x()) * 4;
                addBytes(sum.data() + start, input.buffer->row(row), from.width() * 4);
            }
            divideSum(reinterpret_cast<uint8_t*>(to), sum.data(), count / 2,
                      uint16_t(std::min(65535, 65536 / count + 1)), area.width() * 4);
        });
        return {result, area.topLeft()};
    }

private:
    std::vector<QPoint> steps_;
};

// The average of the picture enlarged by and by. Each pass doubles the number of pictures in it.
class ZoomBlur : public Filter {
public:
    ZoomBlur(const QPointF& center, double amount) : center_(center), amount_(std::clamp(amount, 0., 4.)) {}
    Raster apply(const Raster& input) const override {
        constexpr int passes = 5;
        QPointF center = center_ - input.origin;
        PixelBufferRef picture = input.buffer;
        double scale = std::pow(1 + amount_, 1. / (1 << passes));
        for (int i = 0; i < passes && picture; ++i, scale *= scale) {
            Canvas canvas(picture->size());
            canvas.drawImage(picture, {.opacity = 0.5, .blend = BlendMode::Copy});
            canvas.setTransform(QTransform::fromTranslate(-center.x(), -center.y()) *
                                QTransform::fromScale(scale, scale) *
                                QTransform::fromTranslate(center.x(), center.y()));
            canvas.drawImage(picture, {.opacity = 0.5, .blend = BlendMode::Add});
            picture = canvas.finish();
        }
        return {picture, input.origin};
    }

private:
    const QPointF center_;
    const double amount_;
};

// Adds what the blurred picture lacks; colours stay within their alpha.
VELA_VECTORIZED void sharpenRow(uint32_t* __restrict to, const uint32_t* __restrict from,
                                const uint32_t* __restrict soft, int amount, int count) {
    for (int i = 0; i < count; ++i) {
        int alpha = int(from[i] >> 24);
        uint32_t pixel = from[i] & 0xff000000;
        for (int shift = 0; shift < 24; shift += 8) {
            int value = int(from[i] >> shift & 255), blur = int(soft[i] >> shift & 255);
            int sharp = value + (((value - blur) * amount + 128) >> 8);
            pixel |= uint32_t(std::min(std::max(sharp, 0), alpha)) << shift;
        }
        to[i] = pixel;
    }
}

class Sharpen : public Filter {
public:
    Sharpen(double amount, double radius) : amount_(int(std::lround(amount * 256))), blur_(radius, true) {}
    bool keepsOpaque() const override { return true; }
    Raster apply(const Raster& input) const override {
        Raster soft = blur_.apply(input);
        auto result = PixelBuffer::create(input.buffer->size());
        if (!soft.buffer || !result) return {};
        result->attachments.opaque = input.buffer->attachments.opaque;
        forRows(*result, [&](int y, uint32_t* to) {
            sharpenRow(to, pixelRow(*input.buffer, y), pixelRow(*soft.buffer, y), amount_, result->width());
        });
        return {result, input.origin};
    }

private:
    const int amount_;
    const GaussianBlur blur_;
};

} // namespace

FilterRef gaussianBlur(double radius, bool keepsEdges) {
    return std::make_shared<GaussianBlur>(radius, keepsEdges);
}
FilterRef motionBlur(double length, double angle) {
    return std::make_shared<MotionBlur>(length, angle);
}
FilterRef zoomBlur(const QPointF& center, double amount) {
    return std::make_shared<ZoomBlur>(center, amount);
}
FilterRef sharpen(double amount, double radius) {
    return std::make_shared<Sharpen>(amount, radius);
}

} // namespace vela::filters
