#pragma once

#include <QRect>
#include <algorithm>

namespace vela {

// What is cut off each side of a picture.
struct CropEdges {
    qint64 left = 0, right = 0, top = 0, bottom = 0;

    // What stays of a picture of that size, from its top left. It lies inside whatever the edges are, and may be empty.
    QRect visibleArea(QSize size) const {
        const auto cut = [](qint64 edge, int side) { return int(std::clamp<qint64>(edge, 0, std::max(side, 0))); };
        const int x = cut(left, size.width()), y = cut(top, size.height());
        return {x, y, size.width() - x - cut(right, size.width() - x),
                size.height() - y - cut(bottom, size.height() - y)};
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
