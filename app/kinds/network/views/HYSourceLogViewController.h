#pragma once

#include "platform/ui/ViewController.h"

class QListWidget;

namespace vela {

// The log of the source that it represents, with the newest line in view.
class HYSourceLogViewController : public ViewController {
public:
    Property<bool> doAutoscrolling{this, "doAutoscrolling", true};

protected:
    void setup() override;
    QWidget* loadView() override;
    void viewWillAppear() override { update(); }

private:
    void update();

    QPointer<QListWidget> tableView_;
    Token logObserver_;
};

} // namespace vela
