#include "app/window/editors/inputs/HYParameterAccountViewController.h"

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/core/rendering/compositions/AccountInputs.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "libs/accounts/protocols/ServiceAccount.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"
#include "platform/ui/PopUpButton.h"

namespace vela {

enum { PreferencesTag = 4242, NoAccountTag = 4243 };

QWidget* HYParameterAccountViewController::loadView() {
    parameterButton_ = new PopUpButton;
    parameterButton_->setObjectName(key());
    parameterButton_->setAction("changeParameter:", this);
    addAction("changeParameter:", [this](const ActionSender& item) { changeParameter(item); });
    createAccountsDropDownMenu();
    tokens_.push_back(NotificationCenter::shared().observe(
        this, AccountInputs::didChangeNotification, nullptr, [this](Notification&) { createAccountsDropDownMenu(); },
        Queue::main()));
    tokens_.push_back(renderer()->observe(this, keyPathFor(key()), [this](const Change&) { updateSelectedItem(); }));
    return &makeRow()->add(parameterButton_);
}

void HYParameterAccountViewController::createAccountsDropDownMenu() {
    const auto edited = renderer();
    if (!edited || !parameterButton_) return;
    PopUpButton& popUp = *parameterButton_;
    popUp.clear();
    for (const OfferedAccount& each : AccountInputs::offeredFor(*edited, key()))
        popUp.addItem(each.userName + ' ' + each.serviceName, each.account->uuidString());
    if (popUp.count() > 0) popUp.addSeparatorItem();
    popUp.addItem(QStringLiteral("None"), {}, NoAccountTag);
    popUp.addSeparatorItem();
    popUp.addItem(QStringLiteral("Set Up Accounts in Preferences…"), {}, PreferencesTag);
    updateSelectedItem();
}

void HYParameterAccountViewController::updateSelectedItem() {
    const auto edited = renderer();
    if (!edited || !parameterButton_) return;
    if (!parameterButton_->selectItemWithRepresentedObject(edited->valueForInputKey(key()).toString().toUpper()))
        parameterButton_->selectItemWithTag(NoAccountTag);
}

void HYParameterAccountViewController::changeParameter(const ActionSender& item) {
    const auto edited = renderer();
    if (!edited) return;
    if (item.tag == PreferencesTag) {
        updateSelectedItem();
        return selectPrefPane("HYPrefsAccounts");
    }
    // Empty and not absent, so that it can be undone.
    edited->setInput({.value = item.representedObject.isValid() ? item.representedObject : QString("")}, key());
    updateSelectedItem();
    if (input().didChangeParameter) input().didChangeParameter(key());
}

} // namespace vela
