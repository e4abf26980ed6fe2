#pragma once

#include "platform/ui/WindowController.h"

namespace vela {

// The guide that comes with the application: its README, from which links lead to the other pages.
class GuideWindow : public WindowController {
public:
    static GuideWindow& shared();
    // A page, or one of its headings: "docs/feeds.md#the-virtual-camera".
    void showGuide(const QString& page);

protected:
    QWidget* loadWindow() override;
};

} // namespace vela
