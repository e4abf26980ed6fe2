#include "app/kinds/capture/views/cropping/HYCroppingViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/capture/cropping/HYCroppingDataSource.h"

namespace vela {

void HYCroppingViewController::setup() {
    ViewController::setup();
    addAction("resetCroppingButtonClicked:", [this](const ActionSender&) { resetCroppingValues(); });
}

QWidget* HYCroppingViewController::loadView() {
    constexpr int most = 16384;
    Form form(this, Form::Style::SourceCard);
    form.number("Left:", "cropLeft", 0, most).addLabel("Right:").addNumber("cropRight", 0, most).addUnit("px");
    form.number("Top:", "cropTop", 0, most)
        .addLabel("Bottom:")
        .addNumber("cropBottom", 0, most)
        .addUnit("px")
        .addButton("Reset", "resetCroppingButtonClicked:");
    return form.view();
}

void HYCroppingViewController::viewDidLoad() {
    originalViewHeight_ = view()->sizeHint().height();
}

void HYCroppingViewController::resetCroppingValues() {
    if (const auto source = std::dynamic_pointer_cast<HYCroppingDataSource>(representedObject()))
        source->resetCropping();
}

} // namespace vela
