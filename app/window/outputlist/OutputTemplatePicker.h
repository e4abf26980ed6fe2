#pragma once

#include "platform/ui/Popover.h"

namespace vela {

struct HYOutputDestinationTemplate;

// The kinds of output that the user can add, by category.
class OutputTemplatePicker : public ViewController {
public:
    std::function<void(const HYOutputDestinationTemplate&)> onChoose;

protected:
    QWidget* loadView() override;

private:
    void showInfo(const HYOutputDestinationTemplate& kind, const QRect& at);

    Ref<Popover> info_;
};

} // namespace vela
