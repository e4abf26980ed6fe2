#pragma once

#include "platform/ui/OutlineView.h"
#include "platform/ui/ViewController.h"

#include <set>

namespace vela {

class Button;
class NMAccount;
class SignInSheet;
class UnlockRow;
struct Notification;

// The user's accounts on the left; on the right the details of the selected one or, without one, the services that can
// be added. A new account joins the list only when its sign-in is complete.
class NMAccountPreferencesViewController : public ViewController, private OutlineSource {
public:
    NMAccountPreferencesViewController();

    // Shows the sheet for an account that is not managed yet.
    void presentLoginFor(const Ref<NMAccount>& account);

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;
    void viewWillAppear() override;

private:
    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override;
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override;
    int heightOf(const Ref<Object>& item) override;

    QWidget* makeAccountList();
    Ref<NMAccount> selectedAccount() const;
    void showSelection();
    void deleteAccountButtonClicked();
    void invalidateAccessTokenButtonClicked();
    void errorOccurred(const Notification& notification);

    UnlockRow* missingAccounts_ = nullptr;
    OutlineView* accountsTableView_ = nullptr;
    QWidget* accountContentView_ = nullptr;
    Button *addAccountButton_ = nullptr, *deleteAccountsButton_ = nullptr, *forgetButton_ = nullptr;
    Ref<SignInSheet> signInSheet_; // the last one, which has the account whose sign-in may be under way
    std::set<std::pair<QString, QString>> openAlerts_; // their texts
    std::vector<Token> tokens_;
};

} // namespace vela
