#include "app/accounts/views/NMAccountSignInViewController.h"

#include "app/accounts/views/AccountControls.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/services/NMNetworkService.h"
#include "libs/accounts/signin/PendingSignIn.h"
#include "platform/ui/Desktop.h"

#include <QPushButton>

namespace vela {

namespace {

QString html(const QString& text) {
    return text.toHtmlEscaped().replace("\n", "<br>");
}

QString link(const QString& address, const QString& text) {
    return QStringLiteral("<a href=\"%1\">%2</a>").arg(address.toHtmlEscaped(), html(text));
}

QString withPrivacyAdvice(const QString& explanation) {
    using namespace NMAccountConstants::Facebook;
    return html(explanation) + "<br><br><b>" + html(privacyAlertMessageText) + "</b><br><br>" +
           html(privacyAlertInformativeText()) + "<br>" + link(businessIntegrationsLink(), businessIntegrationsText()) +
           "&nbsp; " + link(howToChangeSettingsInBusinessIntegrationsLink(), "Learn more.");
}

} // namespace

void NMAccountSignInViewController::prepare() {
    const auto begun = PendingSignIn::begin(account_, [weak = weakOf(this)](const QString& code) {
        if (const auto self = weak.lock()) self->authenticationProcessFinishedWith(code);
    });
    if (!begun) return text_->setText(begun.error().localizedDescription());
    signIn_ = *begun;
    accountSignInURL_ = account_->networkService()->loginUrl();
    signInButton_->setEnabled(accountSignInURL_.isValid());
    showSignInTexts();
}

void NMAccountSignInViewController::showSignInTexts() {
    const QString explanation =
        QStringLiteral(
            "Clicking “Sign In” will open the %1 login page in your web browser. After you authorize velaCast "
            "by logging in to your %1 account, velaCast will receive access and create the account.")
            .arg(account_->serviceName());
    if (account_->serviceType() != NMWebServiceProvider::facebook) return text_->setText(explanation);
    text_->setTextFormat(Qt::RichText);
    text_->setTextInteractionFlags(Qt::TextBrowserInteraction);
    text_->setText(withPrivacyAdvice(explanation));
    QObject::connect(text_, &QLabel::linkActivated, [](const QString& address) { openURL(QUrl(address)); });
}

void NMAccountSignInViewController::signInButtonClicked() {
    signInButton_->hide();
    progressIndicator_->show();
    openURL(accountSignInURL_);
}

void NMAccountSignInViewController::authenticationProcessFinishedWith(const QString& authCode) {
    dismiss();
    if (!authCode.isEmpty()) account_->networkService()->requestAccountAccessTokenWith(authCode, true);
}

} // namespace vela
