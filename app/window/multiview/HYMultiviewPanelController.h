#pragma once

#include "app/window/previews/HYPreviewPanelController.h"

namespace vela {

class HYMultiViewViewController;

// A second multiview of the show, with a layout of its own, in a panel.
class HYMultiviewPanelController : public HYPreviewPanelController {
public:
    explicit HYMultiviewPanelController(const Ref<Show>& document);
    void cleanup() override;
    QVariantMap dictionaryRepresentationOfVolatileState() const override;

    Ref<HYMultiViewViewController> multiViewViewController; // null until the panel was shown

protected:
    QWidget* createContentView() override;
    void configurePanel(HYPreviewPanel& panel) override;
    QString windowTitle() const override;
};

} // namespace vela
