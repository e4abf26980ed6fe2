#include "app/kinds/social/source/views/HYSocialSourceServiceSettingsViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/PopUpButton.h"

namespace vela {

using Settings = HYSocialSourceServiceSettingsViewController;

static PopUpButton* makePopUp(const QString& action) {
    auto* popUp = new PopUpButton;
    popUp->setObjectName(action);
    popUp->setAction(action);
    popUp->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed); // titles may be of any length
    return popUp;
}

void Settings::propagate(const SocialConfiguration& configuration) const {
    if (configurationChangeHandler) configurationChangeHandler(configuration);
}

PopUpButton* Settings::addPopUp(Form& form, const QString& action) {
    PopUpButton* popUp = makePopUp(action);
    form.wide(popUp);
    return popUp;
}

PopUpButton* Settings::addTargetRows(Form& form, const QString& action, const QString& shownIf) {
    targetLabel_ = new Label({}, Font::Note, Tone::Secondary);
    PopUpButton* popUp = makePopUp(action);
    FormRow& title = form.wide(targetLabel_);
    FormRow& choice = form.wide(popUp).add(symbolButton("IconReload", "reloadTargets:", "Reload the list"));
    choice.follow("isLoadingTargets", [popUp](const QVariant& isLoading) { popUp->setDisabled(isLoading.toBool()); });
    if (!shownIf.isEmpty()) {
        title.shownIf(shownIf);
        choice.shownIf(shownIf);
    }
    return popUp;
}

FormRow& Settings::addStatusRow(Form& form) {
    statusImage_ = new QLabel;
    statusImage_->setFixedSize(14, 14);
    statusText_ = wrappingLabel();
    statusText_->setObjectName("status");
    QSizePolicy policy = statusText_->sizePolicy();
    policy.setHorizontalPolicy(QSizePolicy::Expanding);
    statusText_->setSizePolicy(policy);
    return form.wide(statusImage_).add(statusText_);
}

void Settings::showStatus(const QIcon& image, const QString& text) {
    statusImage_->setPixmap(image.pixmap(imageSize(image).toSize().boundedTo(statusImage_->size())));
    statusText_->setText(text);
}

} // namespace vela
