#include "app/kinds/capture/views/web/PageQuestionViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/capture/web/WebPageHost.h"

namespace vela {

void PageQuestionViewController::setup() {
    ViewController::setup();
    representedObject = host_.lock();
    addAction("agree:", [this](const ActionSender&) {
        if (const auto host = host_.lock()) host->agreeToQuestion();
    });
}

QWidget* PageQuestionViewController::loadView() {
    Form form(this);
    form.value("The page asks:", "question").addButton("Yes", "agree:").note("After Yes, press there once more.");
    return form.view();
}

} // namespace vela
