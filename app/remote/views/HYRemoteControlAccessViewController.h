#pragma once

#include "platform/ui/ViewController.h"

class QLabel;

namespace vela {

class HYDocument;
class HYHTTPServer;

// The popover that leads a phone to a show's web remote, and to the app for it, by QR codes.
class HYRemoteControlAccessViewController : public ViewController {
public:
    explicit HYRemoteControlAccessViewController(const Ref<HYDocument>& document);
    HYRemoteControlAccessViewController(const Ref<HYDocument>& document, const Ref<HYHTTPServer>& server);

    // There once the view is.
    QLabel* qrCodeRemoteControlImageView = nullptr;

protected:
    QWidget* loadView() override;
    void viewWillAppear() override;

private:
    void showRemoteControlCode();
    void openRemoteControlSurfaceInBrowser();

    const Weak<HYDocument> document_;
    const Ref<HYHTTPServer> server_;
    QLabel* otherAddresses_ = nullptr;
    Token passwordToken_;
};

} // namespace vela
