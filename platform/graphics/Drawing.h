#pragma once

#include "platform/graphics/Canvas.h"
#include "platform/graphics/ImageNode.h"
#include "platform/graphics/PictureBudget.h"
#include "platform/graphics/PixelRows.h"
#include "platform/graphics/Sampler.h"

#include <optional>

namespace vela {

class DrawingCost;

// Where drawing is let through: a box of whole pixels, and within it any number of paths.
struct Clip {
    QRect box;
    std::vector<QPainterPath> paths;
};

// One recorded piece of drawing, in the coordinates of the canvas. It is prepared, then draws itself into bands on many
// threads; one that is like the last frame's leaves its place to that, which is prepared already.
class Drawing {
public:
    virtual ~Drawing() = default;

    // The pixels that it may change.
    const QRect& area() const { return area_; }
    // The pixels that it replaces, whatever was below, and whether they are opaque then.
    const QRect& covered() const { return covered_; }
    bool coversOpaquely() const { return coversOpaquely_; }
    BlendMode blend() const { return blend_; }
    // Whether it draws the same as one that was prepared; false also when only their pixels could tell.
    virtual bool isLike(const Drawing& prepared) const;

    // Called when nothing is below it.
    virtual void drawnFirst() {}
    // Works out on one thread what the bands share, unless that was done for the frame before.
    void prepare();
    void draw(const PixelRows& band) const;

    // Whether it has stood still for so long, while other things moved, that its pixels are worth their memory.
    bool standsStill() const;
    // Whether it hasn't kept them yet, and whoever recorded it has that memory left.
    bool canKeep() const { return !kept_ && (!budget_ || budget_->hasRoomFor(area_.size())); }
    // What it draws over nothing, of its area's size. It only puts that over what is below from now on.
    void keep(PixelBufferRef pixels);

    std::shared_ptr<DrawingCost> cost; // of whoever recorded it; may be null

protected:
    Drawing(Clip clip, BlendMode blend);

    // Works out what the bands share. False without memory: then it is tried again.
    virtual bool workOut();
    // Whether drawing takes longer than putting finished pixels there.
    virtual bool takesLong() const { return true; }
    // Whether Qt puts it over what is below, which rounds in a way of its own.
    virtual bool isPaintedByQt() const { return true; }
    // Puts the drawing over the rows, without clip.
    virtual void paintOver(const PixelRows& rows) const = 0;
    // Puts the drawing's shape over the rows, all in opaque white.
    virtual void paintWhite(const PixelRows& rows) const { paintOver(rows); }
    // Does the whole job for the blend mode and the clip, when there is a shorter way than painting it apart first.
    virtual bool paintDirectly(const PixelRows& rows) const;

    Clip clip_;
    BlendMode blend_;
    QRect area_, covered_;
    bool coversOpaquely_ = false;

private:
    void drawKept(const PixelRows& rows) const;
    void blendStrip(const PixelRows& strip, const PixelRows& rows, BlendMode blend) const;

    bool isPrepared_ = false;
    int framesShown_ = 0;
    PixelBufferRef kept_;
    const std::shared_ptr<PictureBudget> budget_ = PictureBudget::current();
    std::optional<PictureBudget::Charge> charge_; // for what is kept
};

// A picture on any place.
class PictureDrawing : public Drawing {
public:
    // `transform` leads from the node's coordinates to the canvas.
    PictureDrawing(std::shared_ptr<const Image::Node> node, const QRectF& source, const QTransform& transform,
                   const DrawStyle& style, Clip clip);

    bool isLike(const Drawing& prepared) const override;
    void drawnFirst() override;
    // The picture itself, when it lies pixel on pixel over exactly that area and nothing is to be done to it.
    PixelBufferRef sole(const QRect& area) const;

protected:
    bool workOut() override;
    bool takesLong() const override { return !offset_ || !clip_.paths.empty(); }
    bool isPaintedByQt() const override { return !clip_.paths.empty(); }
    void paintOver(const PixelRows& rows) const override;
    void paintWhite(const PixelRows& rows) const override;
    bool paintDirectly(const PixelRows& rows) const override;

private:
    std::shared_ptr<const Image::Node> node_;
    QRectF source_;
    QTransform transform_;
    int weight_; // the opacity, 0 to 256
    Sampling sampling_;
    std::optional<QPoint> offset_; // set when it lies pixel on pixel
    Raster picture_;
    std::optional<Sampler> sampler_;
};

// A path, filled or stroked.
class ShapeDrawing : public Drawing {
public:
    ShapeDrawing(const QPainterPath& path, const QBrush& brush, const QTransform& transform, const DrawStyle& style,
                 Clip clip);
    ShapeDrawing(const QPainterPath& path, const QPen& pen, const QTransform& transform, const DrawStyle& style,
                 Clip clip);

    bool isLike(const Drawing& prepared) const override;

protected:
    bool workOut() override;
    void paintOver(const PixelRows& rows) const override;
    bool paintDirectly(const PixelRows& rows) const override;

private:
    void setArea(const QRectF& reach);
    void paint(const PixelRows& rows, BlendMode blend, const std::vector<QPainterPath>& clips) const;

    QPainterPath path_;
    QBrush brush_ = Qt::NoBrush;
    QPen pen_ = Qt::NoPen;
    QTransform transform_;
    double opacity_;
};

// The smallest box of whole pixels around an area, and the largest inside of it.
QRect pixelsAround(const QRectF& area);
QRect pixelsInside(const QRectF& area);
// The box that the path is, seen through the transform, when it still has upright sides.
std::optional<QRectF> uprightBox(const QPainterPath& path, const QTransform& transform);

} // namespace vela
