#pragma once

#include "app/core/show/ShowAttachment.h"
#include "platform/ui/Actions.h"

namespace vela {

class DocumentMenus;
class HYDocumentWindowController;
class HYPreviewPanelController;
class WindowController;

// The windows of a show, and their layout, which is stored with it. They are made when the user is first to see the
// show; until then the stored layout stays as it was read. As a responder it stands for the main window in all others.
class DocumentWindows : public ShowAttachment, public Responder {
public:
    explicit DocumentWindows(const Ref<Show>& show);
    ~DocumentWindows() override;

    void read(const QVariantMap& document) override;
    void write(QVariantMap& document, bool isTemplate) const override;
    void prepareWindows() override;
    void showWindows() override;
    void cleanup() override;
    Responder* nextResponder() const override; // the main window, else the show

    // Null before the show was seen, and after it has closed.
    Ref<HYDocumentWindowController> windowController;
    Ref<HYPreviewPanelController> programPanelController, layerPreviewPanelController, multiviewPanelController;

    enum Monitor { RenderMonitor, SourcesMonitor, MonitorCount };
    // Null until it was first shown.
    Ref<WindowController> monitors[MonitorCount];
    void toggleMonitor(Monitor monitor);

private:
    void restoreVolatileState();
    void updateVelaCastNewsBadge();

    bool wereShown_ = false;
    QVariantMap volatileStateFromRead_;
    std::unique_ptr<DocumentMenus> menus_;
    Token multiviewPanelObservation_, newsObservation_;
};

} // namespace vela
