#pragma once

#include <array>
#include <cstdint>

struct AVFrame;

namespace vela {

// A picture as somebody sees it from afar: the means of some places, in light and both colours.
using DistantView = std::array<uint8_t, 3 * 256>;
DistantView distantView(const AVFrame& picture); // NV12 or YUV420P

// Whether all places but some differ by the tolerance at most.
bool areAlike(const DistantView& one, const DistantView& other, int tolerance, int mostDifferent);

} // namespace vela
