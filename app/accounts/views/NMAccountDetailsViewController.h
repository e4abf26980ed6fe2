#pragma once

#include "app/accounts/views/NMIssueView.h"
#include "platform/ui/ViewController.h"

class QLabel;

namespace vela {

class FormRow;
class NMAccount;
class PendingSignIn;

// Who an account is, what is wrong with it, and the service's way of repairing that. A service adds rows of its own
// with `addView` for its class of accounts.
class NMAccountDetailsViewController : public ViewController {
public:
    explicit NMAccountDetailsViewController(const Ref<NMAccount>& account);

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;
    void viewDidDisappear() override;

private:
    void updateUserNameAndEmail();
    std::optional<NMIssueView::Texts> issue() const;
    void updateIssueView();
    void fixIssue();
    void fixBoxCastIssue();
    void signInAgain();
    void renew();

    const Ref<NMAccount> account_;
    QLabel *userNameLabel_ = nullptr, *emailLabel_ = nullptr, *statusLabel_ = nullptr;
    FormRow *emailRow_ = nullptr, *statusRow_ = nullptr, *signInRow_ = nullptr, *issueRow_ = nullptr;
    NMIssueView* issueView_ = nullptr;
    Ref<PendingSignIn> signIn_;
    std::vector<Token> tokens_;
};

} // namespace vela
