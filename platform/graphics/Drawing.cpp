#include "platform/graphics/Drawing.h"

#include "platform/frames/PixelConversion.h"
#include "platform/graphics/HardPixels.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

namespace vela {

namespace {

QPainter::CompositionMode compositionMode(BlendMode blend) {
    switch (blend) {
    case BlendMode::Over:
        return QPainter::CompositionMode_SourceOver;
    case BlendMode::Copy:
        return QPainter::CompositionMode_Source;
    case BlendMode::Add:
        return QPainter::CompositionMode_Plus;
    case BlendMode::Multiply:
        return QPainter::CompositionMode_Multiply;
    case BlendMode::Screen:
        return QPainter::CompositionMode_Screen;
    case BlendMode::Overlay:
        return QPainter::CompositionMode_Overlay;
    case BlendMode::Darken:
        return QPainter::CompositionMode_Darken;
    case BlendMode::Lighten:
        return QPainter::CompositionMode_Lighten;
    case BlendMode::ColorDodge:
        return QPainter::CompositionMode_ColorDodge;
    case BlendMode::ColorBurn:
        return QPainter::CompositionMode_ColorBurn;
    case BlendMode::HardLight:
        return QPainter::CompositionMode_HardLight;
    case BlendMode::SoftLight:
        return QPainter::CompositionMode_SoftLight;
    case BlendMode::Difference:
        return QPainter::CompositionMode_Difference;
    case BlendMode::Exclusion:
        return QPainter::CompositionMode_Exclusion;
    case BlendMode::Inside:
        return QPainter::CompositionMode_SourceAtop;
    case BlendMode::Keep:
        return QPainter::CompositionMode_DestinationIn;
    case BlendMode::Erase:
        return QPainter::CompositionMode_DestinationOut;
    }
    return QPainter::CompositionMode_SourceOver;
}

// The rows as an image whose painter counts in the canvas's coordinates.
QImage imageOf(const PixelRows& rows) {
    return QImage(rows.data, rows.area.width(), rows.area.height(), rows.bytesPerRow,
                  QImage::Format_ARGB32_Premultiplied);
}

void setUp(QPainter& painter, const PixelRows& rows, BlendMode blend, const std::vector<QPainterPath>& clips) {
    painter.setRenderHints(QPainter::Antialiasing);
    painter.translate(-rows.area.topLeft());
    for (auto& clip : clips) painter.setClipPath(clip, Qt::IntersectClip);
    painter.setCompositionMode(compositionMode(blend));
}

// Calls `paint` for a few rows at a time: Qt gives larger areas to threads of its own, which takes longer than to draw.
template <typename Paint> void inSlices(const PixelRows& rows, Paint paint) {
    constexpr int height = 16;
    for (int y = rows.area.top(); y <= rows.area.bottom(); y += height) {
        paint(rows.part(QRect(rows.area.x(), y, rows.area.width(), height) & rows.area));
    }
}

// Qt keeps what it works out of a path (its points, their bounds) in the path itself, without a lock, and copies share
// it. Two threads that draw it for the first time at once may each find it half done, and then draw nothing. So each
// drawing has a path of its own, and works it out before the bands begin.
QPainterPath unshared(const QPainterPath& path) {
    QPainterPath own;
    own.addPath(path);
    own.setFillRule(path.fillRule());
    return own;
}

void makePoints(const QPainterPath& path) {
    thread_local QImage pixel(1, 1, QImage::Format_ARGB32_Premultiplied);
    QPainter painter(&pixel);
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::black);
    painter.drawPath(path);
}

constexpr double nearlyWhole = 1. / 128; // so far from a whole pixel a shift cannot be seen

bool isWhole(double value) {
    return std::abs(value - std::round(value)) < nearlyWhole;
}
bool isWhole(const QRectF& area) {
    return isWhole(area.left()) && isWhole(area.top()) && isWhole(area.right()) && isWhole(area.bottom());
}

// The order of the comparisons lets an area without numbers be empty.
int bound(double value) {
    return int(std::min(1e8, std::max(-1e8, value)));
}

bool keepsUpright(const QTransform& transform) {
    return transform.isAffine() &&
           ((transform.m12() == 0 && transform.m21() == 0) || (transform.m11() == 0 && transform.m22() == 0));
}

// How wide and high a pixel of the picture becomes. In perspective that differs: then as near the eye, but at most
// twice what it is in the middle, so that the far side does not flicker.
QSizeF sizeOfPixel(const QTransform& transform, const QRectF& source) {
    auto at = [&](const QPointF& point) {
        QPointF place = transform.map(point);
        QPointF x = transform.map(point + QPointF(1, 0)) - place, y = transform.map(point + QPointF(0, 1)) - place;
        return QSizeF(std::hypot(x.x(), x.y()), std::hypot(y.x(), y.y()));
    };
    QSizeF middle = at(source.center()), largest = middle;
    if (transform.isAffine()) return middle;
    for (auto& corner : {source.topLeft(), source.topRight(), source.bottomLeft(), source.bottomRight()}) {
        largest = largest.expandedTo(at(corner));
    }
    return largest.boundedTo(middle * 2);
}

} // namespace

QRect pixelsAround(const QRectF& area) {
    int left = bound(std::floor(area.left() + nearlyWhole)), top = bound(std::floor(area.top() + nearlyWhole));
    int right = bound(std::ceil(area.right() - nearlyWhole)), bottom = bound(std::ceil(area.bottom() - nearlyWhole));
    return QRect(left, top, right - left, bottom - top);
}

QRect pixelsInside(const QRectF& area) {
    constexpr double rounding = 1e-6;
    int left = bound(std::ceil(area.left() - rounding)), top = bound(std::ceil(area.top() - rounding));
    int right = bound(std::floor(area.right() + rounding)), bottom = bound(std::floor(area.bottom() + rounding));
    return QRect(left, top, std::max(0, right - left), std::max(0, bottom - top));
}

std::optional<QRectF> uprightBox(const QPainterPath& path, const QTransform& transform) {
    if (!keepsUpright(transform) || path.elementCount() != 5) return {};
    QRectF box = path.controlPointRect();
    for (int i = 0; i < 5; ++i) {
        auto corner = path.elementAt(i);
        bool isCorner =
            (corner.x == box.left() || corner.x == box.right()) && (corner.y == box.top() || corner.y == box.bottom());
        bool isTurn = i == 0 || (path.elementAt(i - 1).x == corner.x) != (path.elementAt(i - 1).y == corner.y);
        if (!isCorner || !isTurn || corner.isCurveTo()) return {};
    }
    return transform.mapRect(box);
}

Drawing::Drawing(Clip clip, BlendMode blend) : clip_(std::move(clip)), blend_(blend) {
    for (auto& path : clip_.paths) path = unshared(path);
}

bool Drawing::isLike(const Drawing& prepared) const {
    return prepared.isPrepared_ && typeid(*this) == typeid(prepared) && blend_ == prepared.blend_ &&
           area_ == prepared.area_ && clip_.box == prepared.clip_.box && clip_.paths == prepared.clip_.paths;
}

void Drawing::prepare() {
    isPrepared_ = isPrepared_ || workOut();
    ++framesShown_;
}

bool Drawing::workOut() {
    for (auto& clip : clip_.paths) makePoints(clip);
    return true;
}

// A film shows each of its pictures a few times, so the first ones tell nothing.
bool Drawing::standsStill() const {
    constexpr int longEnough = 10;
    return framesShown_ >= longEnough && blend_ == BlendMode::Over && takesLong();
}

void Drawing::keep(PixelBufferRef pixels) {
    kept_ = std::move(pixels);
    charge_.emplace(area_.size(), budget_);
}

void Drawing::draw(const PixelRows& band) const {
    QRect touched = band.area & area_;
    if (touched.isEmpty()) return;
    PixelRows rows = band.part(touched);
    if (kept_) return drawKept(rows);
    if (paintDirectly(rows)) return;

    thread_local std::vector<uint32_t> memory;
    size_t count = size_t(touched.width()) * touched.height();
    if (memory.size() < count) memory.resize(count);
    PixelRows strip{reinterpret_cast<uint8_t*>(memory.data()), touched.width() * 4, touched};
    clearRow(memory.data(), int(count));
    if (blend_ == BlendMode::Copy) { // makes room in the shape of the drawing, then puts it there
        paintWhite(strip);
        blendStrip(strip, rows, BlendMode::Erase);
        clearRow(memory.data(), int(count));
        paintOver(strip);
        blendStrip(strip, rows, BlendMode::Add);
    } else {
        paintOver(strip);
        blendStrip(strip, rows, blend_);
    }
}

void Drawing::drawKept(const PixelRows& rows) const {
    const QPoint from = rows.area.topLeft() - area_.topLeft();
    const auto put = isPaintedByQt() ? overRowLikeQt
                                     : [](uint32_t* to, const uint32_t* from, int count) { overRow(to, from, count); };
    for (int y = 0; y < rows.area.height(); ++y)
        put(rows.at(rows.area.x(), rows.area.y() + y), pixelRow(*kept_, from.y() + y) + from.x(), rows.area.width());
}

void Drawing::blendStrip(const PixelRows& strip, const PixelRows& rows, BlendMode blend) const {
    inSlices(rows, [&](const PixelRows& slice) {
        QImage image = imageOf(slice);
        QPainter painter(&image);
        setUp(painter, slice, blend, clip_.paths);
        painter.drawImage(slice.area.topLeft(), imageOf(strip.part(slice.area)));
    });
}

bool Drawing::paintDirectly(const PixelRows&) const {
    return false;
}

PictureDrawing::PictureDrawing(std::shared_ptr<const Image::Node> node, const QRectF& source,
                               const QTransform& transform, const DrawStyle& style, Clip clip)
    : Drawing(std::move(clip), style.blend),
      node_(std::move(node)),
      source_(source),
      transform_(transform),
      weight_(std::clamp(int(std::lround(style.opacity * 256)), 0, 256)),
      sampling_(style.sampling) {
    if (weight_ == 0 && blend_ != BlendMode::Keep) return;
    QRectF place = transform.mapRect(source);
    area_ = blend_ == BlendMode::Keep ? clip_.box : pixelsAround(place) & clip_.box;
    bool isShifted = transform.type() <= QTransform::TxTranslate && isWhole(source) && isWhole(transform.dx()) &&
                     isWhole(transform.dy());
    if (isShifted) offset_ = QPoint(int(std::lround(transform.dx())), int(std::lround(transform.dy())));
    coversOpaquely_ = node_->isOpaque();
    bool replaces = blend_ == BlendMode::Copy || (blend_ == BlendMode::Over && coversOpaquely_);
    if (replaces && weight_ == 256 && clip_.paths.empty() && keepsUpright(transform)) {
        covered_ = (offset_ ? pixelsAround(place) : pixelsInside(place)) & clip_.box;
    }
}

bool PictureDrawing::isLike(const Drawing& prepared) const {
    if (!Drawing::isLike(prepared)) return false;
    const auto& same = static_cast<const PictureDrawing&>(prepared);
    return source_ == same.source_ && transform_ == same.transform_ && weight_ == same.weight_ &&
           sampling_ == same.sampling_ && showsSamePicture(*node_, *same.node_);
}

void PictureDrawing::drawnFirst() {
    if (blend_ != BlendMode::Over || !offset_ || weight_ < 256 || !clip_.paths.empty()) return;
    blend_ = BlendMode::Copy;
    covered_ = area_;
}

bool PictureDrawing::workOut() {
    Drawing::workOut();
    // An upright picture is filtered as it is, unless it becomes tiny. A turned one is halved until it nearly fits.
    const bool isQuick = sampling_ == Sampling::Quick,
               isScaled = !offset_ && (isQuick || sampling_ == Sampling::Smooth);
    const QSizeF sizes = isScaled ? sizeOfPixel(transform_, source_) : QSizeF(1, 1);
    const double least = std::min(sizes.width(), sizes.height());
    const bool isFiltered = !isQuick && transform_.type() <= QTransform::TxScale && least < 0.98 && least > 1e-4;
    const double limit = isFiltered ? 0.124 : isQuick ? 0.501 : 0.499; // a film is read in half its size at no loss
    int halvings[2] = {0, 0};
    for (double scale = sizes.width(); scale < limit && halvings[0] < 12; scale *= 2) ++halvings[0];
    for (double scale = sizes.height(); scale < limit && halvings[1] < 12; scale *= 2) ++halvings[1];

    // Pixel on pixel, one without alpha is only copied.
    const bool isCopied = offset_ && !covered_.isEmpty();
    const bool isReduced = isQuick ? halvings[0] && halvings[1] : isFiltered && !halvings[0] && !halvings[1];
    picture_ = offset_ && !isCopied ? node_->raster() : node_->plainRaster(isCopied || isReduced);
    if (isFiltered && picture_.buffer && picture_.buffer->format() == PixelFormat::UYVY) picture_ = node_->raster();
    if (!picture_.buffer) covered_ = {};
    if (!picture_.buffer || offset_) return picture_.buffer != nullptr;
    const bool isHard = sampling_ == Sampling::Nearest ||
                        (least >= 2 && picture_.buffer->attachments.others.contains(HardPixelsAttachment));
    if (!halvings[0] && !halvings[1]) {
        sampler_.emplace(picture_, source_, transform_, !isHard);
    } else if (Raster small{reduced(picture_.buffer, halvings[0], halvings[1]), {}}; small.buffer) {
        QTransform enlarge = QTransform::fromScale(1 << halvings[0], 1 << halvings[1]) *
                             QTransform::fromTranslate(picture_.origin.x(), picture_.origin.y());
        sampler_.emplace(small, enlarge.inverted().mapRect(source_), enlarge * transform_, true);
    } else {
        covered_ = {};
    }
    if (sampler_ && isFiltered) sampler_->reduceWithin(area_);
    return sampler_.has_value();
}

PixelBufferRef PictureDrawing::sole(const QRect& area) const {
    if (!offset_ || !picture_.buffer || covered_ != area || picture_.area().translated(*offset_) != area)
        return nullptr;
    // What is drawn has square pixels and no fields.
    auto& known = picture_.buffer->attachments;
    bool isPlain = known.pixelAspect == QSize(1, 1) && known.fieldCount == 1 && known.cleanAperture.isEmpty();
    return isPlain ? picture_.buffer : nullptr;
}

void PictureDrawing::paintOver(const PixelRows& rows) const {
    if (sampler_) return sampler_->drawOver(rows, weight_);
    if (!offset_ || !picture_.buffer) return;
    QRect place = pixelsAround(source_).translated(*offset_) & picture_.area().translated(*offset_) & rows.area;
    QPoint from = place.topLeft() - *offset_ - picture_.origin;
    if (place.isEmpty()) return;
    if (picture_.buffer->format() != PixelFormat::BGRA) // only one that replaces what is below comes so
        return readPixels(*picture_.buffer, {from, place.size()}, rows.part(place).data, rows.bytesPerRow);
    for (int y = 0; y < place.height(); ++y) {
        auto* pixels = reinterpret_cast<const uint32_t*>(picture_.buffer->row(from.y() + y)) + from.x();
        uint32_t* to = rows.at(place.x(), place.y() + y);
        if (blend_ == BlendMode::Copy)
            mixRow(to, pixels, place.width(), weight_);
        else
            overRow(to, pixels, place.width(), weight_);
    }
}

void PictureDrawing::paintWhite(const PixelRows& rows) const {
    if (sampler_) return sampler_->drawWhite(rows, weight_);
    if (offset_) fillRows(rows.part(pixelsAround(source_).translated(*offset_) & rows.area), 0xffffffff, weight_);
}

bool PictureDrawing::paintDirectly(const PixelRows& rows) const {
    bool isSimple = blend_ == BlendMode::Over || (blend_ == BlendMode::Copy && offset_);
    if (!isSimple || !clip_.paths.empty()) return false;
    paintOver(rows);
    return true;
}

ShapeDrawing::ShapeDrawing(const QPainterPath& path, const QBrush& brush, const QTransform& transform,
                           const DrawStyle& style, Clip clip)
    : Drawing(std::move(clip), style.blend),
      path_(unshared(path)),
      brush_(brush),
      transform_(transform),
      opacity_(std::clamp(style.opacity, 0., 1.)) {
    setArea(path.controlPointRect());
    coversOpaquely_ = brush.isOpaque() && opacity_ == 1;
    bool replaces = (blend_ == BlendMode::Copy && opacity_ == 1) || (blend_ == BlendMode::Over && coversOpaquely_);
    if (auto box = uprightBox(path, transform); replaces && box && clip_.paths.empty()) {
        covered_ = pixelsInside(*box) & clip_.box;
    }
}

ShapeDrawing::ShapeDrawing(const QPainterPath& path, const QPen& pen, const QTransform& transform,
                           const DrawStyle& style, Clip clip)
    : Drawing(std::move(clip), style.blend),
      path_(unshared(path)),
      pen_(pen),
      transform_(transform),
      opacity_(std::clamp(style.opacity, 0., 1.)) {
    double reach = std::max(1., pen.widthF()) * (pen.joinStyle() == Qt::MiterJoin ? std::max(1., pen.miterLimit()) : 1);
    setArea(path.controlPointRect().adjusted(-reach, -reach, reach, reach));
}

bool ShapeDrawing::isLike(const Drawing& prepared) const {
    if (!Drawing::isLike(prepared)) return false;
    const auto& same = static_cast<const ShapeDrawing&>(prepared);
    return path_ == same.path_ && brush_ == same.brush_ && pen_ == same.pen_ && transform_ == same.transform_ &&
           opacity_ == same.opacity_;
}

bool ShapeDrawing::workOut() {
    makePoints(path_);
    return Drawing::workOut();
}

void ShapeDrawing::setArea(const QRectF& reach) {
    if (blend_ == BlendMode::Keep)
        area_ = clip_.box;
    else if (opacity_ > 0)
        area_ = pixelsAround(transform_.mapRect(reach).adjusted(-1, -1, 1, 1)) & clip_.box;
}

void ShapeDrawing::paint(const PixelRows& rows, BlendMode blend, const std::vector<QPainterPath>& clips) const {
    inSlices(rows, [&](const PixelRows& slice) {
        QImage image = imageOf(slice);
        QPainter painter(&image);
        setUp(painter, slice, blend, clips);
        painter.setTransform(transform_, true);
        painter.setOpacity(opacity_);
        painter.setPen(pen_);
        painter.setBrush(brush_);
        painter.drawPath(path_);
    });
}

void ShapeDrawing::paintOver(const PixelRows& rows) const {
    paint(rows, BlendMode::Over, {});
}

bool ShapeDrawing::paintDirectly(const PixelRows& rows) const {
    if (blend_ == BlendMode::Keep) return false; // which also clears around the shape
    paint(rows, blend_, clip_.paths);
    return true;
}

} // namespace vela
