#include "app/window/sourcelist/settings/HYCompositionVideoSourceSettingsViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/sources/kinds/HYCompositionVideoSource.h"
#include "app/window/sourcelist/editors/HYCompositionVideoSourceParametersViewController.h"
#include "platform/ui/Button.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

namespace vela {

static const bool added = addView<HYCompositionVideoSource, HYCompositionVideoSourceSettingsViewController>();

namespace {
enum SizeChoice { ShowSize, CustomSize };
}

HYCompositionVideoSourceSettingsViewController::HYCompositionVideoSourceSettingsViewController() {
    addAction("handleRenderSizeSelection:", [this](const ActionSender&) { handleRenderSizeSelection(); });
    addAction("showCompositionParameters:", [this](const ActionSender&) { showCompositionParameters(); });
    addAction("openHelpURL:", [this](const ActionSender&) { openURL(source<HYCompositionVideoSource>()->helpURL()); });
}

QWidget* HYCompositionVideoSourceSettingsViewController::loadView() {
    Form form(this, Form::Style::SourceCard);
    addFileRow(form).shownIf("fileReference");

    renderSizeSelectionPopupButton_ = new PopUpButton;
    renderSizeSelectionPopupButton_->setObjectName("renderSize");
    renderSizeSelectionPopupButton_->addItem("Show Size");
    renderSizeSelectionPopupButton_->addItem("Custom Size");
    renderSizeSelectionPopupButton_->setAction("handleRenderSizeSelection:", this);
    sizeRow_ = &form.row("Size:", renderSizeSelectionPopupButton_);
    const int longestSide = std::max(HYShowSettings::maxWidth(), HYShowSettings::maxHeight());
    widthRow_ = &form.number("Width:", "renderWidth", 1, longestSide, "px");
    heightRow_ = &form.number("Height:", "renderHeight", 1, longestSide, "px");

    FormRow& buttons = form.button("Parameters…", "showCompositionParameters:");
    actionButton_ = buttons.control<Button>();
    helpButton_ = symbolButton("Help", "openHelpURL:", "Open the online help");
    buttons.add(helpButton_);

    updateViewOnChange({"renderWidth", "renderHeight", "documentVideoSize", "composition"});
    return form.view();
}

void HYCompositionVideoSourceSettingsViewController::updateView() {
    HYFileReferenceSourceSettingsViewController::updateView();
    const auto edited = source<HYCompositionVideoSource>();
    const bool isCustom = edited->renderWidth() != 0 || edited->renderHeight() != 0;
    const QSize size = edited->bestRenderSize();
    renderSizeSelectionPopupButton_->setCurrentIndex(isCustom ? CustomSize : ShowSize);
    sizeRow_->note(isCustom ? QString() : QStringLiteral("%1 × %2").arg(size.width()).arg(size.height()));
    widthRow_->setVisible(isCustom);
    heightRow_->setVisible(isCustom);
    actionButton_->setEnabled(!edited->isMissing());
    helpButton_->setVisible(!edited->helpURL().isEmpty());
}

void HYCompositionVideoSourceSettingsViewController::handleRenderSizeSelection() {
    const auto edited = source<HYCompositionVideoSource>();
    const bool isCustom = renderSizeSelectionPopupButton_->currentIndex() == CustomSize;
    const QSize size = isCustom ? edited->bestRenderSize() : QSize(0, 0);
    edited->renderWidth = size.width();
    edited->renderHeight = size.height();
}

void HYCompositionVideoSourceSettingsViewController::showCompositionParameters() {
    const auto edited = source<HYCompositionVideoSource>();
    if (closeCurrentPopover() || edited->isMissing()) return;
    presentPopup(make<HYCompositionVideoSourceParametersViewController>(edited), actionButton_);
}

} // namespace vela
