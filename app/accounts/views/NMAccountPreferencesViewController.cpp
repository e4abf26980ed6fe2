#include "app/accounts/views/NMAccountPreferencesViewController.h"

#include "app/accounts/views/AccountControls.h"
#include "app/accounts/views/NMAccountDetailsViewController.h"
#include "app/accounts/views/NMAccountSignInViewController.h"
#include "app/accounts/views/NMAvailableAccountsTableViewController.h"
#include "app/accounts/views/NMTwitterAccountViewController.h"
#include "app/base/shell/help/HYHelpManager.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/kit/UnlockRow.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "libs/accounts/AccountChanges.h"
#include "libs/accounts/AccountErrors.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountLog.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/kinds/NMFacebookAccount.h"
#include "libs/accounts/kinds/NMTwitterAccount.h"
#include "libs/accounts/protocols/AccountUses.h"
#include "platform/data/Secrets.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Button.h"
#include "platform/ui/Desktop.h"

#include <QHBoxLayout>

namespace vela {

namespace {

using enum NMWebServiceProvider;

constexpr int paneHeight = 420, listWidth = 200;

struct ErrorTexts {
    QString title, message;
};

// The errors of services that the pane tells of; the others come as notifications of the desktop.
const QMap<NMWebServiceProvider, QList<int>>& shownCodes() {
    static const QMap<NMWebServiceProvider, QList<int>> codes{
        {nembaConnect, {198, 199}}, {periscope, {703, 704, 798, 799}}, {twitch, {401, 499}}};
    return codes;
}

std::optional<ErrorTexts> textsOfService(const QString& title, NMWebServiceProvider provider, int code) {
    if (!shownCodes().value(provider).contains(code)) return std::nullopt;
    return ErrorTexts{title + " Error.", networkRequestError(provider, code).localizedDescription()};
}

// The key is the UUID of an account, or a title.
std::optional<ErrorTexts> textsOfError(const QString& key, int code) {
    const QUuid uuid(key);
    if (const auto account = NMAccountManager::shared().accountFor(uuid)) {
        if (!shownCodes().contains(account->serviceType()))
            NMAccountLog::log("Unkown error for account type: " + account->serviceName() + '.');
        return textsOfService(account->serviceName(), account->serviceType(), code);
    }
    if (!uuid.isNull() && code != int(NMAccountsInternalError::accountAlreadyExists)) {
        const NMWebServiceProvider provider = code < 200 ? nembaConnect : periscope;
        return textsOfService(traitsOf(provider).titleName, provider, code);
    }
    if (!QList{20, 70, 80, 90, 91, 98, 99}.contains(code)) return std::nullopt;
    return ErrorTexts{key, internalError(NMAccountsInternalError(code)).localizedDescription()};
}

} // namespace

NMAccountPreferencesViewController::NMAccountPreferencesViewController() {
    addAction("addAccountButtonClicked:", [this](auto&) { accountsTableView_->selectRows({}); });
    addAction("forgetLostAccounts:", [](auto&) { NMAccountManager::shared().forgetLostAccounts(); });
    addAction("deleteAccountButtonClicked:", [this](auto&) { deleteAccountButtonClicked(); });
    addAction("helpButtonClicked:", [](auto&) {
        const QUrl documentation(HYHelpManager::processOnlineHelpURLString("<NMOnlineHelpBaseURLV6>"));
        HYHelpManager::openPage(documentation.isEmpty() ? QUrl() : documentation.resolved(QUrl("/v2.0/docs/accounts")),
                                "docs/accounts.md");
    });
    addAction("invalidateAccessTokenButtonClicked:", [this](auto&) { invalidateAccessTokenButtonClicked(); });
    addAction("copyAccessTokenToClipboardButtonClicked:", [this](auto&) {
        const auto account = selectedAccount();
        if (account && !account->accessToken().isEmpty()) copyToClipboard(account->accessToken());
    });
}

QWidget* NMAccountPreferencesViewController::loadView() {
    auto* pane = new QWidget;
    pane->setMinimumWidth(Form::preferencesWidth);
    pane->setFixedHeight(paneHeight);
    auto* column = new QVBoxLayout(pane);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(missingAccounts_ = new UnlockRow("Accounts are missing.", pane));
    missingAccounts_->addWidget(forgetButton_ = new Button("Forget", "forgetLostAccounts:"));
    auto* row = new QHBoxLayout;
    column->addLayout(row, 1);
    row->addWidget(makeAccountList());
    auto* line = new HYThemeView(HYTheme::sharedTheme().wellColor);
    line->setFixedWidth(1);
    row->addWidget(line);
    row->addWidget(accountContentView_ = new QWidget, 1);
    return pane;
}

QWidget* NMAccountPreferencesViewController::makeAccountList() {
    auto* header = new HeaderStrip("Accounts");
    header->addButton("Help", "helpButtonClicked:", "Help");
    deleteAccountsButton_ = header->addButton("Minus", "deleteAccountButtonClicked:", "Remove Account");
    addAccountButton_ = header->addButton("Plus", "addAccountButtonClicked:", "Add Account");
    accountsTableView_ = new OutlineView;
    accountsTableView_->setAllowsMultipleSelection(false);
    accountsTableView_->setSource(this);

    auto* list = new QWidget;
    list->setFixedWidth(listWidth);
    auto* column = new QVBoxLayout(list);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(header);
    column->addWidget(accountsTableView_, 1);
    if (UserDefaults::standard().boolValue("Debug")) {
        column->addWidget(new Button("Invalidate Token", "invalidateAccessTokenButtonClicked:"));
        column->addWidget(new Button("Copy Token", "copyAccessTokenToClipboardButtonClicked:"));
    }
    return list;
}

void NMAccountPreferencesViewController::viewDidLoad() {
    QObject::connect(accountsTableView_, &OutlineView::selectionChanged, accountsTableView_, [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->showSelection();
    });
    const auto update = [this] {
        const Error obstacle = NMAccountManager::shared().obstacle();
        missingAccounts_->setObstacle(obstacle);
        forgetButton_->setVisible(obstacle.is(SecretErrorDomain, SecretNotFound));
        accountsTableView_->reloadData();
        showSelection();
    };
    tokens_ = observeAccountChanges(this, update);
    tokens_.push_back(NotificationCenter::shared().observe(
        this, NMAccountErrorNotification, nullptr, [this](Notification& told) { errorOccurred(told); }, Queue::main()));
    update();
}

// Those that have expired say so here already. Told once more, an alert that led here would come back.
void NMAccountPreferencesViewController::viewWillAppear() {
    for (const auto& account : NMAccountManager::shared().accounts())
        if (account->isTokenValid()) account->checkTokenExpiration();
}

// ---- The list

QList<Ref<Object>> NMAccountPreferencesViewController::childrenOf(const Ref<Object>& item) {
    if (item) return {};
    const NMAccountManager& manager = NMAccountManager::shared();
    const auto services = manager.availableAccounts();
    QList<Ref<NMAccount>> accounts = manager.accounts();
    std::ranges::stable_sort(accounts, {}, [&](const Ref<NMAccount>& account) {
        const auto service = std::ranges::find(services, account->serviceType(), &NMAccount::serviceType);
        return std::pair(service - services.begin(), account->userName());
    });
    return {accounts.begin(), accounts.end()};
}

QWidget* NMAccountPreferencesViewController::viewFor(const Ref<Object>& item, OutlineView&) {
    return new NMAccountsTableCellView(std::static_pointer_cast<NMAccount>(item));
}

int NMAccountPreferencesViewController::heightOf(const Ref<Object>&) {
    return NMAccountsTableCellView::rowHeight;
}

Ref<NMAccount> NMAccountPreferencesViewController::selectedAccount() const {
    return std::static_pointer_cast<NMAccount>(accountsTableView_->selectedItems().value(0));
}

void NMAccountPreferencesViewController::showSelection() {
    const auto account = selectedAccount();
    addAccountButton_->setEnabled(bool(account));
    deleteAccountsButton_->setEnabled(bool(account));
    if (const auto shown = children().value(0); shown && shown->representedObject() == account) return;
    removeAllChildren();
    if (account) return addChild(make<NMAccountDetailsViewController>(account), accountContentView_);
    addChild(make<NMAvailableAccountsTableViewController>([this](const auto& added) { presentLoginFor(added); }),
             accountContentView_);
}

// ---- Commands

void NMAccountPreferencesViewController::presentLoginFor(const Ref<NMAccount>& account) {
    if (const auto withPin = std::dynamic_pointer_cast<NMTwitterAccount>(account))
        signInSheet_ = make<NMTwitterAccountViewController>(withPin);
    else
        signInSheet_ = make<NMAccountSignInViewController>(account);
    signInSheet_->present(view());
}

void NMAccountPreferencesViewController::deleteAccountButtonClicked() {
    const auto account = selectedAccount();
    if (!account) return;
    const QString userName = account->userName().isEmpty() ? "account name" : account->userName();
    const QStringList uses = NotificationCenter::shared().post(AccountUsesNotification, account.get()).userInfo.keys();
    const QString onAir = uses.isEmpty() ? QString() : "On air with it: " + uses.join(", ") + ". This goes on.\n\n";
    Alert alert("Account removal",
                "This action can't be undone and will also impact all your sources and layers which are tied to this "
                "account.\n\n" +
                    onAir + "Are you sure you want to remove the " + account->serviceName() + " account - " + userName +
                    "?\n",
                {"OK", "Cancel"});
    alert.defaultButton = 1;
    alert.beginSheet(view()->window(), [account](int response, bool) {
        if (response == Alert::FirstButton) NMAccountManager::shared().removeAccount(account);
    });
}

void NMAccountPreferencesViewController::invalidateAccessTokenButtonClicked() {
    const auto account = selectedAccount();
    QString token = account ? account->accessToken() : QString();
    if (token.isEmpty()) return;
    std::ranges::reverse(token);
    if (const auto withLogin = std::dynamic_pointer_cast<NMFacebookAccount>(account)) {
        const QString permissions = withLogin->facebookLoginAuthToken().value_or(FacebookToken()).permissions;
        withLogin->setFacebookLoginAuthToken(FacebookToken{.text = token, .permissions = permissions});
    } else {
        account->setAccessToken(token);
    }
    NMAccountManager::shared().checkTokenExpiration();
}

// Not modal: a token may be refused at any time, also on air.
void NMAccountPreferencesViewController::errorOccurred(const Notification& notification) {
    const QVariantMap& userInfo = notification.userInfo;
    const auto code = userInfo.isEmpty() ? std::nullopt : integerValue(userInfo.first());
    const auto texts = code ? textsOfError(userInfo.firstKey(), int(*code)) : std::nullopt;
    if (!texts || !view()->window()->isVisible()) return;
    const auto shown = std::pair(texts->title, texts->message);
    if (!openAlerts_.insert(shown).second) return; // each check tells it again
    Alert alert(texts->title, texts->message);
    alert.style = Alert::Critical;
    alert.beginSheet(view()->window(), [weak = weakOf(this), shown](int, bool) {
        if (const auto self = weak.lock()) self->openAlerts_.erase(shown);
    });
}

} // namespace vela
