#include "extension/cardencoder/PictureLook.h"

#include <cstdlib>

extern "C" {
#include <libavutil/frame.h>
}

namespace vela {

namespace {

constexpr int places = 16, side = 8; // in each direction, and the samples of each that are looked at

struct Plane {
    const uint8_t* samples;
    int rowBytes, step, width, height;

    uint8_t meanAt(int column, int row) const {
        const int left = std::max(0, (2 * column + 1) * width / (2 * places) - side / 2);
        const int top = std::max(0, (2 * row + 1) * height / (2 * places) - side / 2);
        const int right = std::min(left + side, width), bottom = std::min(top + side, height);
        int sum = 0;
        for (int y = top; y < bottom; ++y)
            for (int x = left; x < right; ++x) sum += samples[ptrdiff_t(y) * rowBytes + x * step];
        return uint8_t(sum / std::max(1, (right - left) * (bottom - top)));
    }
};

} // namespace

DistantView distantView(const AVFrame& picture) {
    const bool hasPairs = picture.format == AV_PIX_FMT_NV12; // of colours, in one plane
    const int width = picture.width / 2, height = picture.height / 2, step = hasPairs ? 2 : 1;
    const uint8_t* const second = hasPairs ? picture.data[1] + 1 : picture.data[2];
    const Plane planes[] = {{picture.data[0], picture.linesize[0], 1, picture.width, picture.height},
                            {picture.data[1], picture.linesize[1], step, width, height},
                            {second, picture.linesize[hasPairs ? 1 : 2], step, width, height}};
    DistantView view;
    auto to = view.begin();
    for (const Plane& plane : planes)
        for (int place = 0; place < places * places; ++place) *to++ = plane.meanAt(place % places, place / places);
    return view;
}

bool areAlike(const DistantView& one, const DistantView& other, int tolerance, int mostDifferent) {
    int different = 0;
    for (size_t i = 0; i < one.size(); ++i) different += std::abs(one[i] - other[i]) > tolerance;
    return different <= mostDifferent;
}

} // namespace vela
