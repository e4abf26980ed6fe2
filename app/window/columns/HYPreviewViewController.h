#pragma once

#include "app/window/columns/MonitorSplitViewController.h"

namespace vela {

class HYPreviewParameterEditorViewController;
class HYPreviewPreviewViewController;

// The preview column: what the selected layer looks like, above the editor of its variant. Both follow the selection by
// themselves.
class HYPreviewViewController : public MonitorSplitViewController {
public:
    explicit HYPreviewViewController(const Ref<Show>& document);
    void cleanup();

    const Ref<HYPreviewPreviewViewController> previewViewController;
    const Ref<HYPreviewParameterEditorViewController> parameterEditorViewController;

protected:
    QWidget* loadView() override;
};

} // namespace vela
