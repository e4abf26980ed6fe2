#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class WebPageHost;

// Shows what a page has asked, and lets the user say yes.
class PageQuestionViewController : public ViewController {
public:
    explicit PageQuestionViewController(const Ref<WebPageHost>& host) : host_(host) {}

protected:
    void setup() override;
    QWidget* loadView() override;

private:
    const Weak<WebPageHost> host_;
};

} // namespace vela
