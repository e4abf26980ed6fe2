#include "app/kinds/calls/HYWebRTCOutputDestination.h"
#include "app/kinds/calls/views/CallRows.h"
#include "app/kinds/calls/views/CallWindows.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "platform/ui/Views.h"

namespace vela {

class HYWebRTCOutputStatusViewController : public OutputStatusViewController {
public:
    explicit HYWebRTCOutputStatusViewController(const Ref<HYWebRTCOutputDestination>& output) : output_(output) {
        addAction("copyLink:", [this](const ActionSender&) { copyLink(*output_->settings()); });
        addAction("showHostWindow:", [this](const ActionSender&) { CallWindows::showHostWindow(output_); });
    }

private:
    QWidget* loadView() override {
        Form form(this);
        form.bindTo(output_->settings());
        addCallFigures(form);
        form.wide(levelMeter(output_->audioProvider()));
        form.wide(new QWidget).addButton("Copy Link", "copyLink:").addButton("Show Partner…", "showHostWindow:");
        return form.view();
    }
    void updateStatus() override {} // all is bound

    const Ref<HYWebRTCOutputDestination> output_;
};

static const bool added = addView<HYWebRTCOutputDestination, HYWebRTCOutputStatusViewController>(StatusRole);

} // namespace vela
