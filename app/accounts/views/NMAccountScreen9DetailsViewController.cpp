#include "app/accounts/views/AccountControls.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/kinds/NMScreen9Account.h"
#include "libs/accounts/services/NMNetworkService.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Button.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

// Chooses the one of a login's web accounts that streams go to.
class NMAccountScreen9DetailsViewController : public ViewController {
public:
    explicit NMAccountScreen9DetailsViewController(const Ref<NMScreen9Account>& account) : account_(account) {
        addAction("selectedScreen9AccountId:",
                  [this](const ActionSender& item) { select(item.representedObject.toString()); });
        addAction("refreshWebAccountsButtonClicked:", [this](auto&) {
            setRefreshing(true);
            account_->networkService()->refreshAccountData();
        });
    }

private:
    static QString changeNotification() {
        return traitsOf(NMScreen9Account::provider).accountDidChangeNotificationString;
    }

    QWidget* loadView() override {
        webAccountSelection_ = new PopUpButton;
        webAccountSelection_->setAction("selectedScreen9AccountId:", this);
        refreshButton_ = symbolButton("IconReload", "refreshWebAccountsButtonClicked:", "Reload Accounts");
        refreshButton_->setEnabled(account_->isServiceSetUp());
        Form form(this, Form::Style::Embedded);
        form.row("Account:", webAccountSelection_).add(refreshButton_).add(indicator_ = activityIndicator());
        reloadWebAccountMenu();

        // A reload that fails may tell only of its error.
        for (const QString& name : {changeNotification(), NMAccountErrorNotification})
            tokens_.push_back(NotificationCenter::shared().observe(
                this, name, nullptr,
                [this](Notification& told) {
                    if (told.sender && told.name == changeNotification()) return;
                    setRefreshing(false);
                    reloadWebAccountMenu();
                },
                Queue::main()));
        return form.view();
    }

    void reloadWebAccountMenu() {
        const auto orElse = [](const QString& text, const char* other) { return text.isNull() ? other : text; };
        webAccountSelection_->clear();
        int chosen = -1;
        for (const NMScreen9WebAccount& each : account_->webAccounts()) {
            if (areEqualTexts(each.accountId, account_->accountId)) chosen = webAccountSelection_->count();
            webAccountSelection_->addItem(orElse(each.accountName, "(Account name)") + " - " +
                                              orElse(each.username, "(Username)"),
                                          each.accountId);
        }
        webAccountSelection_->setCurrentIndex(chosen);
    }

    void setRefreshing(bool isRefreshing) {
        refreshButton_->setVisible(!isRefreshing);
        webAccountSelection_->setEnabled(!isRefreshing);
        indicator_->setVisible(isRefreshing);
    }

    void select(const QString& accountId) {
        const QString current = account_->accountId;
        if (current.isNull() || accountId.isEmpty() || accountId == current) return reloadWebAccountMenu();
        account_->accountId = accountId;
        account_->dataUpdated();
        NotificationCenter::shared().post(changeNotification());
    }

    const Ref<NMScreen9Account> account_;
    PopUpButton* webAccountSelection_ = nullptr;
    Button* refreshButton_ = nullptr;
    QProgressBar* indicator_ = nullptr;
    std::vector<Token> tokens_;
};

const bool added = addView<NMScreen9Account, NMAccountScreen9DetailsViewController>();

} // namespace

} // namespace vela
