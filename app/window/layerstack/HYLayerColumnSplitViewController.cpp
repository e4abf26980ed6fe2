#include "HYLayerColumnSplitViewController.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/window/layerstack/sets/HYLayerSetsViewController.h"
#include "app/window/layerstack/stack/HYLayerStackViewController.h"

#include <QVBoxLayout>

namespace vela {

constexpr int headerHeight = HeaderStrip::stripHeight, usualSetsHeight = 148, leastStackHeight = 100;

HYLayerColumnSplitViewController::HYLayerColumnSplitViewController(const Ref<Show>& show)
    : layerStackViewController(make<HYLayerStackViewController>(show)),
      layerSetsViewController(make<HYLayerSetsViewController>(show)),
      layerSetsHeight_(usualSetsHeight) {}

QWidget* HYLayerColumnSplitViewController::loadView() {
    auto* view = new HYThemeView(HYTheme::sharedTheme().wellColor);
    addChild(layerStackViewController, view);
    addChild(layerSetsViewController, view);
    auto* column = static_cast<QVBoxLayout*>(view->layout());
    column->setSpacing(1);
    column->setStretch(0, 1);
    column->setStretch(1, 1000); // the sets get their height, as far as the stack keeps its least
    layerStackViewController->view()->setMinimumHeight(leastStackHeight);
    layerSetsViewController->view()->setMinimumHeight(headerHeight);
    setLayerSetsHeight(layerSetsHeight_);
    return view;
}

void HYLayerColumnSplitViewController::setLayerSetsHeight(int height) {
    layerSetsHeight_ = std::clamp(height, headerHeight, QWIDGETSIZE_MAX);
    layerSetsViewController->view()->setMaximumHeight(layerSetsHeight_);
    layerSetsViewController->setExpanded(layerSetsHeight_ > headerHeight);
}

void HYLayerColumnSplitViewController::toggleLayerSets() {
    const bool isOpen = layerSetsHeight_ > headerHeight;
    const int last = std::exchange(lastLayerSetsHeight_, isOpen ? layerSetsHeight_ : 0);
    setLayerSetsHeight(isOpen ? headerHeight : last ? last : 100);
}

} // namespace vela
