#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

// The application's icon, name and version.
class HYNewDocumentLogoViewController : public ViewController {
protected:
    QWidget* loadView() override;
};

} // namespace vela
