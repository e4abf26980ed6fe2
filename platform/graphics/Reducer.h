#pragma once

#include "platform/frames/PixelConversion.h"

#include <QRect>
#include <memory>
#include <optional>
#include <vector>

namespace vela {

// Makes an upright picture smaller without aliasing: each pixel is a cubic mean of all that it stands for. Read by many
// threads at once.
class Reducer {
public:
    // How the target's pixels lie on the picture along one axis.
    struct Axis {
        double step, start;    // the target's coordinate times `step`, plus `start`, is the picture's
        int smallest, largest; // the pixels that may be read
        bool operator==(const Axis&) const = default;
    };
    // `area` are the pixels of the target that will be asked for. The picture is BGRA, BGRX or NV12.
    Reducer(PixelBufferRef picture, const Axis& horizontal, const Axis& vertical, const QRect& area);

    // So many pixels of the target's row, from `x` on.
    void fetch(int x, int y, int count, uint32_t* to) const;

private:
    // For each pixel of the target the first one of the picture that it mixes, and the weights from there on.
    struct Taps {
        // Each weight stands there `copies` times, and those of one pixel add up to `whole`.
        Taps(const Axis& axis, int from, int count, int copies, int whole);
        int length; // weights for each pixel, copies included
        std::vector<int> first;
        std::vector<int16_t> weights;
    };
    // Each thread keeps its latest: a film is drawn at the same place for many frames.
    static std::shared_ptr<const Taps> taps(const Axis& axis, int from, int count, int copies, int whole);

    void mixVideo(int left, int count, size_t row, int16_t* mixed) const;

    PixelBufferRef picture_;
    std::optional<VideoColors> colors_; // of video
    QPoint origin_;
    std::shared_ptr<const Taps> columns_, rows_;
};

} // namespace vela
