#pragma once

#include "app/accounts/views/SignInSheet.h"

namespace vela {

class HYPINTextFieldHandler;
class NMTwitterAccount;

// Has Twitter show a PIN in the browser, then asks the user for it. It stays open after a wrong one.
class NMTwitterAccountViewController : public SignInSheet {
public:
    explicit NMTwitterAccountViewController(const Ref<NMTwitterAccount>& account);

protected:
    void addRows(Form& form) override;
    void prepare() override;
    void signInButtonClicked() override;
    void didEnd() override;

private:
    const Ref<NMTwitterAccount> twitterAccount_;
    QPointer<HYPINTextFieldHandler> pin_;
    std::vector<Token> tokens_;
};

} // namespace vela
