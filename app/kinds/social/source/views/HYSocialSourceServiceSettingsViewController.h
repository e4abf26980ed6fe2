#pragma once

#include "app/kinds/social/source/services/HYSocialSourceService.h"
#include "platform/ui/ViewController.h"

class QLabel;

namespace vela {

class Form;
class FormRow;
class PopUpButton;

// Lets the user choose what a service follows. It represents the service, and a platform adds its own with `addView`.
class HYSocialSourceServiceSettingsViewController : public ViewController {
public:
    // Takes what the user has chosen to the service; null when the choice is not complete.
    std::function<void(const SocialConfiguration&)> configurationChangeHandler;
    Property<bool> isLoadingTargets{this, "isLoadingTargets"};

protected:
    void propagate(const SocialConfiguration& configuration) const;
    // Each names its control after the action.
    static PopUpButton* addPopUp(Form& form, const QString& action);
    // With its title above it and the button for "reloadTargets:" beside it; all shown while that key is true.
    PopUpButton* addTargetRows(Form& form, const QString& action, const QString& shownIf = {});
    FormRow& addStatusRow(Form& form);
    void showStatus(const QIcon& image, const QString& text);

    QLabel* targetLabel_ = nullptr;

private:
    QLabel *statusImage_ = nullptr, *statusText_ = nullptr;
};

} // namespace vela
