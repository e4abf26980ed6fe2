#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/show/Show.h"
#include "app/kinds/social/source/HYSocialSource.h"
#include "app/kinds/social/source/views/HYSocialSourceServiceSettingsViewController.h"
#include "app/window/sourcelist/HYSourceSettingsViewController.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountManager.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

namespace vela {

// The account of a social source, and below it the settings of its service.
class HYSocialSourceSettingsViewController : public HYSourceSettingsViewController {
public:
    HYSocialSourceSettingsViewController() {
        addAction("servicePopupChanged:", [this](const ActionSender& sender) { servicePopupChanged(sender); });
    }
    void cleanUp() override {
        accountsObserver_.reset();
        removeAllChildren();
        HYSourceSettingsViewController::cleanUp();
    }

private:
    static constexpr auto availableServiceType = NMWebServiceProvider::youtube;
    enum Tag { Account, None, SetUpAccounts };

    QWidget* loadView() override {
        Form form(this, Form::Style::SourceCard);
        popUp_ = new PopUpButton;
        popUp_->setObjectName("servicePopupChanged:");
        popUp_->setAction("servicePopupChanged:");
        popUp_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
        form.wide(popUp_);
        form.wide(container_ = new QWidget);
        return form.view();
    }

    void viewDidLoad() override {
        HYSourceSettingsViewController::viewDidLoad();
        accountsObserver_ = NotificationCenter::shared().observe(
            this, NMAccountsAccountsDidChangeNotification, nullptr,
            [this](Notification&) { refreshServiceMenu(false); }, Queue::main());
        refreshServiceMenu(source()->creator() != HYSourceOfCreation::Restored);
    }

    void refreshServiceMenu(bool takesFirstAccount) {
        const NMAccountManager& manager = NMAccountManager::shared();
        const auto accounts = manager.accountsFor(availableServiceType);
        popUp_->clear();
        for (const auto& account : accounts) {
            const QString user = account->userName();
            popUp_->addItem(account->serviceName() + " - " + (user.isNull() ? QStringLiteral("(userName)") : user),
                            account->uuid());
        }
        popUp_->addSeparatorItem();
        popUp_->addItem("None", {}, None);
        if (accounts.isEmpty()) {
            popUp_->addSeparatorItem();
            popUp_->addItem("Set Up Accounts in Preferences...", {}, SetUpAccounts);
            popUp_->addItem("    " + getStringKeyFor(availableServiceType));
            popUp_->setItemEnabled(popUp_->count() - 1, false);
        }
        const auto service = source<HYSocialSource>()->service();
        const auto candidate = service ? service->account : takesFirstAccount ? accounts.value(0) : nullptr;
        didSelectAccount(manager.accountExists(candidate) ? candidate : nullptr);
    }

    void servicePopupChanged(const ActionSender& sender) {
        if (sender.tag == SetUpAccounts) {
            selectAccountOfSource();
            return selectPrefPane("HYPrefsAccounts");
        }
        if (sender.tag == None) source<HYSocialSource>()->forgetAccount();
        didSelectAccount(NMAccountManager::shared().accountFor(sender.representedObject.toUuid()));
    }

    void didSelectAccount(const Ref<NMAccount>& account) {
        source<HYSocialSource>()->setAccount(account);
        selectAccountOfSource();
        const auto service = source<HYSocialSource>()->service();
        container_->parentWidget()->setVisible(service != nullptr);
        // Each renewal of a token is a change of the accounts; a new view would ask for its targets, and so on.
        if (!children().isEmpty() && children().first()->representedObject() == service) return;
        removeAllChildren();
        if (service) embedSettingsOf(service);
    }

    void selectAccountOfSource() {
        const auto service = source<HYSocialSource>()->service();
        if (!service || !popUp_->selectItemWithRepresentedObject(service->account->uuid()))
            popUp_->selectItemWithTag(None);
    }

    void embedSettingsOf(const Ref<HYSocialSourceService>& service) {
        const auto settings = std::static_pointer_cast<HYSocialSourceServiceSettingsViewController>(viewFor(service));
        settings->configurationChangeHandler = [weak = weakOf(this), service](const SocialConfiguration& chosen) {
            if (weak.lock()) service->start(chosen);
        };
        addChild(settings, container_);
    }

    PopUpButton* popUp_ = nullptr;
    QWidget* container_ = nullptr;
    Token accountsObserver_;
};

static const bool added = addView<HYSocialSource, HYSocialSourceSettingsViewController>();

} // namespace vela
