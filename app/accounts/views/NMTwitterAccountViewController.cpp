#include "app/accounts/views/NMTwitterAccountViewController.h"

#include "app/accounts/views/HYPINTextFieldHandler.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/kinds/NMTwitterAccount.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"

#include <QLabel>
#include <QPushButton>

namespace vela {

NMTwitterAccountViewController::NMTwitterAccountViewController(const Ref<NMTwitterAccount>& account)
    : SignInSheet(account), twitterAccount_(account) {}

void NMTwitterAccountViewController::addRows(Form& form) {
    form.wide(pin_ = new HYPINTextFieldHandler(7));
    pin_->hide();
    pin_->onReturn = [this] { signInButton_->click(); };
}

void NMTwitterAccountViewController::prepare() {
    NMAccountManager::shared().forgetLastError();
    text_->setText("Clicking “Request PIN” will open the Twitter login page in your web browser. After you authorize "
                   "velaCast there, Twitter shows you a PIN of seven digits.");
    signInButton_->setText("Request PIN");
    signInButton_->setEnabled(true);
    for (const auto state : {NMWebServiceProviderState::loginDidFinish, NMWebServiceProviderState::accountDidChange})
        tokens_.push_back(NotificationCenter::shared().observe(
            this, NMAccountConstants::notificationNameFor(NMWebServiceProvider::twitter, state), nullptr,
            [this](Notification&) { dismiss(); }, Queue::main()));
}

void NMTwitterAccountViewController::signInButtonClicked() {
    if (!pin_->isHidden()) return twitterAccount_->requestAccessTokenWith(pin_->stringValue());
    text_->setText("Enter the PIN that Twitter shows in your web browser.");
    signInButton_->setText("Sign In");
    pin_->show();
    pin_->clear();
    twitterAccount_->requestAccessPin();
}

void NMTwitterAccountViewController::didEnd() {
    tokens_.clear();
    if (pin_) pin_->clear();
}

} // namespace vela
