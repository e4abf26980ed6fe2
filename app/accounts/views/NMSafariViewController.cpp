#include "views/NMSafariViewController.h"

#include "accounts/NMAccountLog.h"
#include "accounts/NMAccountManager.h"
#include "accounts/services/NMNetworkService.h"
#include "accounts/signin/PendingSignIn.h"
#include "accounts/web/WebServices.h"
#include "controls/kit/Form.h"
#include "ui/Button.h"
#include "views/AccountControls.h"
#include "web/WebEngine.h"

#include <QGridLayout>
#include <QUrlQuery>

namespace vela {

static void report(const char* text) {
    NMAccountLog::log(QStringLiteral("The account Web view: ") + text);
}

std::optional<QString> codeOfRedirect(const QUrl& address, NMWebServiceProvider provider) {
    const QUrl registered(WebServices::shared().credentials(provider).redirectURI);
    if (registered.isEmpty() || !address.matches(registered, QUrl::RemoveQuery | QUrl::RemoveFragment))
        return std::nullopt;
    const QUrlQuery query(address);
    const QString state = PendingSignIn::state();
    if (traitsOf(provider).returnsState && !state.isEmpty() && query.queryItemValue("state") != state)
        return std::nullopt;
    return query.queryItemValue("code", QUrl::FullyDecoded);
}

NMSafariViewController::NMSafariViewController(const QUrl& url)
    : url_(url), errorServiceHandler_(make<NMNetworkService>()) {
    addAction("dismissVC:", [this](auto&) {
        dismiss ? dismiss() : errorServiceHandler_->handleErrorViaSupport(NMAccountsInternalError::unknown);
    });
    addAction("openHelp:", [this](auto&) {
        if (accountServiceType != NMWebServiceProvider::notDefined)
            NMAccountManager::shared().openOnlineHelpFor(accountServiceType);
    });
}

NMSafariViewController::~NMSafariViewController() = default;

QWidget* NMSafariViewController::loadView() {
    auto* pane = new QWidget;
    auto* grid = new QGridLayout(pane);
    grid->setRowStretch(0, 1);
    auto* cancel = new Button("Cancel", "dismissVC:");
    cancel->setShortcut(Qt::Key_Escape);
    grid->addWidget(cancel, 1, 0, Qt::AlignLeft);
    WebEngine* engine = WebEngine::shared();
    if (!engine) return pane;

    page_ = engine->makePage({.isPrivate = true});
    grid->addWidget(page_->view(), 0, 0);
    const QPointer<QWidget> indicator = activityIndicator();
    grid->addWidget(indicator, 0, 0, Qt::AlignCenter);
    indicator->show();
    page_->onFinish = [indicator] {
        if (indicator) indicator->hide();
    };
    page_->onFailure = [finish = page_->onFinish](const QString&) { finish(); };
    page_->onNewWindowAddress = [this](const QUrl& address) { page_->load(address); };
    page_->onNavigation = [this](const QUrl& address, bool isRedirect) {
        return !isRedirect || mayFollowRedirect(address);
    };
    return pane;
}

void NMSafariViewController::viewWillAppear() {
    page_&& url_.isValid() ? page_->load(url_) : report("The url could not be loaded.");
}

bool NMSafariViewController::mayFollowRedirect(const QUrl& address) {
    if (!delegate) {
        errorServiceHandler_->handleErrorViaSupport(NMAccountsInternalError::unknown);
        return true;
    }
    const QString code = codeOfRedirect(address, accountServiceType).value_or(QString());
    if (code.isEmpty()) {
        report(accountServiceType == NMWebServiceProvider::notDefined ? "service provider was not set."
                                                                      : "unsuccessful login attempt.");
        return true;
    }
    delegate(code);
    dismiss ? Queue::main().async(dismiss) : report("SFSafariViewController is not presented anymore.");
    return false;
}

} // namespace vela
