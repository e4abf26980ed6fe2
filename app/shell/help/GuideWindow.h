#pragma once

#include "ui/WindowController.h"

namespace vela {

// The guide that comes with the application: its README, from which links lead to the other pages.
class GuideWindow : public WindowController {
public:
    static GuideWindow& shared();
    // At its first page.
    void showGuide();

protected:
    QWidget* loadWindow() override;
};

} // namespace vela
