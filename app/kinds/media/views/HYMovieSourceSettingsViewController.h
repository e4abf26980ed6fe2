#pragma once

#include "app/window/sourcelist/settings/HYFileReferenceSourceSettingsViewController.h"

namespace vela {

class Button;

// The role of the view that trims a film. Its button is there when such a view has been added.
inline const QString MovieAdvancedSettingsRole = QStringLiteral("advancedSettings");

// The settings of a film or sound file, and of the last recording: its file, what it does at its end, and its gain.
class HYMovieSourceSettingsViewController : public HYFileReferenceSourceSettingsViewController {
public:
    HYMovieSourceSettingsViewController();
    bool canOpenAdvancedSettings() const;
    void updateView() override;

protected:
    QWidget* loadView() override;
    void popoverWillClose() override;

private:
    void showMovieSourceAdvancedSettings();

    Button* advancedButton_ = nullptr;
    FormRow* missingFileRow_ = nullptr;
};

} // namespace vela
