#include "platform/ui/pictures/PictureOverlay.h"

namespace vela {

namespace {
PictureOverlay::Maker installedMaker = nullptr;
}

std::shared_ptr<PictureOverlay> PictureOverlay::over(QWidget* widget) {
    return installedMaker ? installedMaker(widget) : nullptr;
}

bool PictureOverlay::setMaker(Maker maker) {
    installedMaker = maker;
    return true;
}

} // namespace vela
