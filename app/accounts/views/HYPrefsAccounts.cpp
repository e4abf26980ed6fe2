#include "app/accounts/views/NMAccountPreferencesViewController.h"
#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "libs/accounts/AccountChanges.h"
#include "libs/accounts/NMAccountManager.h"

namespace vela {

// The accounts among the preferences. Its icon warns while one of them is not valid.
class HYPrefsAccounts : public SS_PreferencePaneProtocol {
public:
    HYPrefsAccounts() : SS_PreferencePaneProtocol("Accounts", "Setup Accounts", iconName()) {}

protected:
    void setup() override {
        accountChanges_ = observeAccountChanges(this, [this] { setPaneIcon(iconName()); });
    }

    QWidget* loadView() override {
        auto* pane = new QWidget;
        pane->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred); // its list begins at the window's edge
        addChild(make<NMAccountPreferencesViewController>(), pane);
        return pane;
    }

private:
    static QString iconName() {
        return NMAccountManager::shared().areAllAccountsValid() ? "PreferencesAccounts"
                                                                : "PreferencesAccountsWithWarning";
    }

    std::vector<Token> accountChanges_;
};

static const bool added = addPreferencePane<HYPrefsAccounts>();

} // namespace vela
