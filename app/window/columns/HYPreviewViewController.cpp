#include "app/window/columns/HYPreviewViewController.h"

#include "app/window/columns/HYPreviewPreviewViewController.h"
#include "app/window/editors/HYPreviewParameterEditorViewController.h"

namespace vela {

HYPreviewViewController::HYPreviewViewController(const Ref<Show>& document)
    : MonitorSplitViewController(document, "HYPreviewViewController"),
      previewViewController(make<HYPreviewPreviewViewController>(document)),
      parameterEditorViewController(make<HYPreviewParameterEditorViewController>(document)) {}

QWidget* HYPreviewViewController::loadView() {
    return split(previewViewController, previewViewController->monitor(), parameterEditorViewController,
                 parameterEditorViewController->layerVariantHeader());
}

void HYPreviewViewController::cleanup() {
    previewViewController->cleanup();
    parameterEditorViewController->cleanup();
}

} // namespace vela
