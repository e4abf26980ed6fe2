#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

// A number for each crop edge of the represented object, a HYCroppingDataSource, and a button that resets them.
class HYCroppingViewController : public ViewController {
public:
    int originalViewHeight() const { return originalViewHeight_; } // 0 until the view is loaded
    void resetCroppingValues();

protected:
    void setup() override;
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    int originalViewHeight_ = 0;
};

// As it stands below a picture or a page.
using HYCroppingFooterViewController = HYCroppingViewController;

} // namespace vela
