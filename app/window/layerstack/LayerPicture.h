#pragma once

#include <QIcon>

namespace vela {

class HYLayerTemplate;

inline constexpr QSize layerPictureSize{64, 36};

// What rows show for that kind of layer: its own picture, else a general sign. Main thread.
QIcon layerPicture(const HYLayerTemplate* layerTemplate);

} // namespace vela
