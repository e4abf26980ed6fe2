#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class TextField;
class WebPageHost;

// Asks for the name and the password that the server of a page wants.
class PageLoginViewController : public ViewController {
public:
    explicit PageLoginViewController(const Ref<WebPageHost>& host) : host_(host) {}

protected:
    void setup() override;
    QWidget* loadView() override;
    void viewDidAppear() override;

private:
    void signIn();

    const Weak<WebPageHost> host_;
    TextField *name_ = nullptr, *password_ = nullptr;
};

} // namespace vela
