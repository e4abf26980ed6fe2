#include "app/accounts/views/NMAccountDetailsViewController.h"

#include "app/accounts/views/AccountControls.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "libs/accounts/AccountChanges.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountFactory.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/kinds/NMBoxCastAccount.h"
#include "libs/accounts/kinds/NMPeriscopeAccount.h"
#include "libs/accounts/services/NMBoxCastNetworkService.h"
#include "libs/accounts/signin/PendingSignIn.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Button.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Views.h"

#include <QVBoxLayout>

namespace vela {

namespace {

using enum NMWebServiceProvider;

const NMIssueView::Texts missingAddOn{
    "To stream to this service, enable the static RTMP add-on in your BoxCast account. Click “Enable” to go to BoxCast "
    "and begin the activation.",
    "Waiting for activation of the static RTMP add-on in your BoxCast account to complete.", "Enable"};

// Counts the account as repaired, also when these details have left the screen meanwhile.
void markRepaired(NMAccount& account) {
    account.isTokenValid = true;
    account.dataUpdated();
}

} // namespace

NMAccountDetailsViewController::NMAccountDetailsViewController(const Ref<NMAccount>& account) : account_(account) {
    representedObject.storeSilently(account);
    addAction("profileButtonClicked:", [this](auto&) { openURL(QUrl(account_->profileUrlString())); });
    addAction("signInAgain:", [this](auto&) { signInAgain(); });
    addAction("helpButtonClicked:",
              [this](auto&) { NMAccountManager::shared().openOnlineHelpFor(account_->serviceType()); });
}

QWidget* NMAccountDetailsViewController::loadView() {
    Form form(this);
    form.row("User name:", userNameLabel_ = new Label);
    emailRow_ = &form.row("Email:", emailLabel_ = new Label);
    statusRow_ = &form.row("Status:", statusLabel_ = new Label);
    if (!account_->profileUrlString().isEmpty()) form.button("Show Profile", "profileButtonClicked:");
    signInRow_ = &form.button("Sign In Again", "signInAgain:")
                      .toolTip("Also allows what you declined before, or what velaCast has not asked for yet.");
    if (const auto own = viewFor(account_)) {
        form.child(own);
        own->view()->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum); // what is wrong follows at once
    }
    form.gap();
    issueRow_ = &form.wide(issueView_ = new NMIssueView([weak = weakOf(this)] {
                               if (const auto self = weak.lock()) self->fixIssue();
                           }));

    auto* header = new HeaderStrip(account_->serviceName());
    if (account_->isHelpButtonAvailable()) header->addButton("Help", "helpButtonClicked:", "Help");
    auto* pane = new QWidget;
    auto* column = new QVBoxLayout(pane);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(header);
    column->addWidget(form.view(), 1);
    return pane;
}

void NMAccountDetailsViewController::viewDidLoad() {
    const auto update = [this] {
        if (signIn_ && !signIn_->isPending()) issueView_->stopFixing(); // somebody else may have signed in
        updateIssueView();
        updateUserNameAndEmail();
    };
    update();
    tokens_ = observeAccountChanges(this, update);
    // The code of a sign-in may be refused.
    tokens_.push_back(NotificationCenter::shared().observe(
        this, NMAccountErrorNotification, nullptr,
        [this](Notification&) {
            if (signIn_ && !signIn_->isPending()) issueView_->stopFixing();
        },
        Queue::main()));
}

void NMAccountDetailsViewController::viewDidDisappear() {
    if (!isViewLoaded() || isVisible()) return; // or only on another desktop, where the browser may be
    signIn_.reset();
    issueView_->stopFixing();
}

void NMAccountDetailsViewController::updateUserNameAndEmail() {
    const QString email = account_->email, identifier = account_->identifier;
    userNameLabel_->setText(account_->userName);
    emailRow_->label()->setText(email.isEmpty() ? "Id:" : "Email:");
    emailLabel_->setText(email.isEmpty() ? "( " + identifier.left(8) + " )" : email);
    emailRow_->setVisible(!email.isEmpty() || !identifier.isEmpty());
}

// What is wrong, as far as anybody knows, and the way out.
std::optional<NMIssueView::Texts> NMAccountDetailsViewController::issue() const {
    const QString service = account_->serviceName();
    if (!account_->isServiceSetUp())
        return {{service + " is not set up on this computer.\n\n" + setUpInstructions(account_->serviceType()),
                 {},
                 "Edit File…"}};
    if (!account_->isTokenValid()) return NMIssueView::Texts();
    if (!account_->isValid()) return missingAddOn;
    if (account_->contact() != NMAccount::Contact::Silent) return std::nullopt;
    return {{service + " does not answer. You are still signed in, and velaCast asks again by itself.",
             "Asking " + service + '.', "Ask Now"}};
}

void NMAccountDetailsViewController::updateIssueView() {
    const auto found = issue();
    if (found) issueView_->setTexts(*found);
    if (account_->isValid()) issueView_->stopFixing(); // what was asked now is answered, or not
    issueRow_->setVisible(found.has_value());
    statusRow_->setVisible(!found);
    statusLabel_->setText(account_->contact() == NMAccount::Contact::Answered ? "Signed in" : "Not asked yet");
    const bool isRefused = !account_->isTokenValid();
    signInRow_->setVisible(account_->isServiceSetUp() && !isRefused && account_->serviceType() != twitter);
}

// ---- Repairs

void NMAccountDetailsViewController::fixIssue() {
    if (!account_->isServiceSetUp()) {
        issueView_->stopFixing();
        return editWebServices();
    }
    if (account_->isValid()) return account_->networkService()->refreshAccountData(); // also if it isn't checked hourly
    switch (account_->serviceType()) {
    case boxCast:
        return account_->isTokenValid() ? fixBoxCastIssue() : signInAgain();
    case periscope:
        if (!static_cast<NMPeriscopeAccount&>(*account_).isUserLoggedInBrowser()) return signInAgain();
        [[fallthrough]];
    case twitch:
    case youtube:
    case zoom:
        return account_->refreshToken().isEmpty() ? signInAgain() : renew();
    default:
        return signInAgain();
    }
}

void NMAccountDetailsViewController::signInAgain() {
    // The browser may be signed in as somebody else. A new account renews the one that its user has, and no other.
    // Facebook's service compares the users itself.
    const NMWebServiceProvider provider = account_->serviceType();
    const bool isNew = provider != facebook && !account_->onlyOneAllowed();
    const auto account = isNew ? NMAccountFactory::shared().createAccountFor({}, std::nullopt, provider) : account_;
    const auto begun = PendingSignIn::begin(account, [this, account, isNew](const QString& code) {
        if (code.isEmpty()) return issueView_->stopFixing();
        account->networkService()->requestAccountAccessTokenWith(code, isNew);
    });
    signIn_ = begun.valueOr(nullptr);
    if (signIn_ && openURL(account->networkService()->loginUrl())) return;
    issueView_->stopFixing();
    if (!begun) Alert::forError(begun.error()).beginSheet(view()->window(), [](int, bool) {});
}

void NMAccountDetailsViewController::renew() {
    NMAccountManager::shared().forgetLastError(); // whoever presses the button is told why it doesn't work
    account_->networkService()->requestAccountAccessTokenRenewal(
        [weak = weakOf(this), account = account_](bool isRenewed) {
            if (isRenewed) return markRepaired(*account);
            Queue::main().async([weak] {
                const auto self = weak.lock();
                if (!self || !self->isViewLoaded()) return;
                const bool isRefused = self->account_->refreshToken().isEmpty();
                isRefused && self->isVisible() ? self->signInAgain() : self->issueView_->stopFixing();
            });
        });
}

void NMAccountDetailsViewController::fixBoxCastIssue() {
    auto& service = static_cast<NMBoxCastNetworkService&>(*account_->networkService());
    service.checkHasAccountStaticRTMPFeature([weak = weakOf(this), account = account_](std::optional<bool> hasAccess) {
        if (hasAccess == true) return markRepaired(*account);
        Queue::main().async([weak, hasAccess] {
            if (hasAccess == false) return void(openURL(WebServices::shared().url(boxCast, "web", "/pricing")));
            if (const auto self = weak.lock(); self && self->isViewLoaded()) self->issueView_->stopFixing();
        });
    });
}

} // namespace vela
