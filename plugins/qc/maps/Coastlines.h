#pragma once

#include "plugins/qc/maps/MapProjection.h"

#include <QPainterPath>
#include <functional>
#include <memory>
#include <vector>

namespace vela {

// Lines on the earth from one file of the installed coastline data: shores, borders or rivers. The file divides the
// earth into square bins, each with the pieces of line that cross it. Immutable; safe from any thread.
class Coastlines {
public:
    // Each read once, at the first use; null when the data is not installed. Fine ones have a point each kilometre.
    static const Coastlines* shores(bool fine);
    static const Coastlines* borders();
    static const Coastlines* rivers();

    // Turns a place into a point of the drawing.
    using Projection = std::function<QPointF(const Location&)>;
    struct Area {
        double west, east, south, north; // degrees; the east may lie beyond 180
    };
    // The land as one shape to fill by the odd-even rule, and the lines to stroke.
    QPainterPath land(const Area& area, const Projection& projection) const;
    QPainterPath lines(const Area& area, const Projection& projection) const;

private:
    struct Segment {
        int first = 0, count = 0;        // points
        int entrySide = 4, exitSide = 4; // 0 south, 1 east, 2 north, 3 west; 4: a closed line
    };
    struct Bin {
        double west, south;
    };
    static std::unique_ptr<Coastlines> read(const char* name, int lastLevel = 100);
    void forEachBin(const Area& area, const std::function<void(int index, const Bin& bin)>& visit) const;
    QPolygonF shape(const Segment& segment) const; // in parts of the bin, 0 to 1
    QPainterPath landIn(int index) const;

    double binSize_ = 10;
    int columns_ = 0;
    std::vector<int> firstSegment_, segmentCount_, cornerLevels_;
    std::vector<Segment> segments_;
    std::vector<uint16_t> x_, y_;
};

} // namespace vela
