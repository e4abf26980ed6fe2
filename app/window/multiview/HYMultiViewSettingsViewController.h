#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

// The layout of a multiview, which it does not keep: that keeps its popover.
class HYMultiViewSettingsViewController : public ViewController {
public:
    explicit HYMultiViewSettingsViewController(const Ref<Object>& multiview) : multiview_(multiview) {}

protected:
    QWidget* loadView() override;

private:
    const Weak<Object> multiview_;
};

} // namespace vela
