#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class HYOutputDestination;

// What lies below the head of an output's card: its settings, or its status when the output presents that and has such
// a view. A kind adds the first for its settings, the second for itself in the StatusRole. Nothing is built before it
// is shown. While an output that has a status starts, its settings can only be read.
class HYOutputDestinationDetailsViewController : public ViewController {
public:
    explicit HYOutputDestinationDetailsViewController(const Ref<HYOutputDestination>& output) : output_(output) {}

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    void presentDetails();
    void followStart();

    const Ref<HYOutputDestination> output_;
    Ref<ViewController> settings_; // kept, with what the user has opened in it
    std::vector<Token> tokens_;
};

} // namespace vela
