#pragma once

#include "libs/accounts/NMWebServiceProvider.h"
#include "platform/ui/ViewController.h"

namespace vela {

class NMAccount;

// The services at which an account can be added. A click makes a new one and hands it on to be signed in.
class NMAvailableAccountsTableViewController : public ViewController {
public:
    using NMAccountsLoginPresenter = std::function<void(const Ref<NMAccount>&)>;
    explicit NMAvailableAccountsTableViewController(NMAccountsLoginPresenter presentLoginFor)
        : presentLoginFor_(std::move(presentLoginFor)) {}

protected:
    QWidget* loadView() override;

private:
    void add(NMWebServiceProvider provider);

    const NMAccountsLoginPresenter presentLoginFor_;
};

} // namespace vela
