#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class HYRemoteSurface;
class Show;

// Lists a show's panels, each with the choice of its surface.
class HYRemoteDeviceSetupViewController : public ViewController {
public:
    explicit HYRemoteDeviceSetupViewController(const Ref<Show>& document) : document_(document) {}

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    void updateList();
    QWidget* makeList(const Show& document);

    const Weak<Show> document_;
    QPointer<QWidget> list_;
    std::vector<Token> tokens_;
};

} // namespace vela
