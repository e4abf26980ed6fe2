#pragma once

#include <QRect>
#include <algorithm>

namespace vela {

// What is cut off each side of a picture.
struct CropEdges {
    qint64 left = 0, right = 0, top = 0, bottom = 0;

    // What stays of a picture of that size, from its top left. Edges that would leave nothing of it don't count: a
    // window may have become smaller, and a slip must not take it off air.
    QRect visibleArea(QSize size) const {
        const auto stays = [](qint64 before, qint64 behind, int side) {
            const qint64 from = std::clamp<qint64>(before, 0, side), to = side - std::clamp<qint64>(behind, 0, side);
            return from < to ? std::pair(int(from), int(to - from)) : std::pair(0, side);
        };
        const QSize whole = size.expandedTo({0, 0});
        const auto [x, width] = stays(left, right, whole.width());
        const auto [y, height] = stays(top, bottom, whole.height());
        return {x, y, width, height};
    }
    bool operator==(const CropEdges&) const = default;
};

// What the cropping editors edit: an Object with the keys "cropLeft", "cropRight", "cropTop" and "cropBottom".
class HYCroppingDataSource {
public:
    virtual ~HYCroppingDataSource() = default;
    virtual CropEdges cropEdges() const = 0;
    // Writes those that differ, one at a time. Nothing is checked.
    virtual void setCropEdges(const CropEdges& edges) = 0;
    // Follows each change that an editor made.
    virtual void croppingValuesCalculationFinished() {}

    void resetCropping() {
        setCropEdges({});
        croppingValuesCalculationFinished();
    }
};

} // namespace vela
