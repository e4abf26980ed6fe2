#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class HYXYControlView;

// Two pads over a source's monitor, for pan and tilt and for zoom. A drag moves the camera, the faster the longer it
// is; a click nudges it. The source is the represented object.
class HYPTZControlsViewController : public ViewController {
protected:
    QWidget* loadView() override;

private:
    HYXYControlView* makePad(QSize size, QVariantMap (*speeds)(QPointF));
};

} // namespace vela
