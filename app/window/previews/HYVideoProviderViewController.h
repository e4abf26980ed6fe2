#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class HYVideoProvider;
class PopUpButton;

// A row of a form in which the user picks what the represented video provider shows: the program, a source, or nothing.
// Each choice can be undone.
class HYVideoProviderViewController : public ViewController {
public:
    HYVideoProviderViewController();

    // To be set before the view is loaded.
    bool includeNoneMenuItem = true, includeZoomSources = false;
    QString labelTitle = QStringLiteral("Video:");
    Ref<HYVideoProvider> representedVideoProvider() const;

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    void createVideoSelectionMenu();
    void updateVideoSelection();
    void videoSelectionChanged(const QString& choice);

    PopUpButton* videoSelectionPopup_ = nullptr;
    std::vector<Token> tokens_;
};

} // namespace vela
