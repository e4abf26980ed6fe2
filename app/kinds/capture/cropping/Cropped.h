#pragma once

#include "app/kinds/capture/cropping/HYCroppingDataSource.h"
#include "platform/data/Values.h"
#include "platform/object/Property.h"

namespace vela {

// Gives a source the four crop edges: `class Kind : public Cropped<HYSource>`. The kind lists them among its `fields`,
// with the minimum 0, and applies them to its pictures.
template <class Source> class Cropped : public Source, public HYCroppingDataSource {
public:
    using Source::Source;

    Property<qint64> cropLeft{this, "cropLeft"}, cropRight{this, "cropRight"};
    Property<qint64> cropTop{this, "cropTop"}, cropBottom{this, "cropBottom"};

    CropEdges cropEdges() const final { return {cropLeft, cropRight, cropTop, cropBottom}; }
    void setCropEdges(const CropEdges& edges) final {
        if (edges.left != cropLeft()) cropLeft = edges.left;
        if (edges.right != cropRight()) cropRight = edges.right;
        if (edges.top != cropTop()) cropTop = edges.top;
        if (edges.bottom != cropBottom()) cropBottom = edges.bottom;
    }

    // A negative edge is none.
    void updateWithAPIData(const QVariantMap& attributes) override {
        QVariantMap sound = attributes;
        for (const char* key : {"crop-left", "crop-right", "crop-top", "crop-bottom"})
            if (const auto edge = integerValue(attributes.value(key))) sound[key] = std::max<qint64>(*edge, 0);
        Source::updateWithAPIData(sound);
    }
};

} // namespace vela
