#include "libs/accounts/testproviders/AccountsTest.h"

#include "libs/accounts/NMAccountFactory.h"
#include "libs/accounts/NMAccountLog.h"
#include "libs/accounts/kinds/NMTwitterAccount.h"
#include "libs/accounts/signin/PendingSignIn.h"
#include "libs/accounts/store/NMDataStore.h"
#include "libs/accounts/testproviders/ProviderPaths.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/Json.h"
#include "platform/ui/Desktop.h"

#include <QFile>

namespace vela::testing {

constexpr int patience = 30000; // milliseconds

struct AccountsTest::Host : NMAccountWebServiceCredentialsProviderProtocol, NMAccountLogReceiver {
    QList<NMWebServiceClientCredentials> webServiceClientCredentials() const override {
        QList<NMWebServiceClientCredentials> records;
        for (const ProviderTraits& traits : allProviders())
            records.append(WebServices::shared().credentials(traits.provider));
        return records;
    }
    void receivedWithLogMessage(const QString& message) override { log += message; }

    void hear(const Notification& notification) {
        std::lock_guard lock(mutex);
        ++counts[notification.name];
        if (notification.name != NMAccountErrorNotification) return;
        errors.append(notification.userInfo);
        for (const QVariant& value : notification.userInfo)
            EXPECT_FALSE(value.toString().contains(LocalProvider::secretMark));
    }

    QString log;
    std::mutex mutex; // guards the rest
    QList<QVariantMap> errors;
    QMap<QString, int> counts;
};

AccountsTest::AccountsTest() : host_(std::make_shared<Host>()) {
    writeSettings();
    NMAccountLog::addReceiver(host_);
    QStringList names{NMAccountErrorNotification, NMAccountsAccountsDidChangeNotification,
                      NMAccountLoginDidFinishNotification};
    for (const ProviderTraits& traits : allProviders()) names.append(traits.accountDidChangeNotificationString);
    for (const QString& name : names)
        observations_.push_back(
            NotificationCenter::shared().observe(name, [host = host_](Notification& posted) { host->hear(posted); }));
    manager.forgetLastError();
    manager.setDelegateOfWebServiceRequirements(host_);
}

AccountsTest::~AccountsTest() {
    settle();
    EXPECT_FALSE(log().contains(LocalProvider::secretMark)) << log().toStdString();
    manager.accounts.clear();
    NMDataStore::shared().keychain().clear();
    NMDataStore::shared().waitUntilSaved();
    QFile::remove(applicationSupportFolder() + "/accounts.plist");
}

void AccountsTest::writeSettings() {
    QVariantMap entries;
    for (const auto& [provider, server] : servers_) entries.insert(traitsOf(provider).word, server->settings());
    EXPECT_TRUE(writeFileAtomically(WebServices::shared().path(), *writeJson(entries)));
    WebServices::shared().load();
}

LocalProvider& AccountsTest::server(NMWebServiceProvider provider) {
    if (!servers_.contains(provider)) {
        servers_.emplace(provider, std::make_unique<LocalProvider>(provider));
        writeSettings();
    }
    return *servers_.at(provider);
}

Ref<NMAccount> AccountsTest::newAccount(NMWebServiceProvider provider) {
    return NMAccountFactory::shared().createAccountFor({}, std::nullopt, provider);
}

int AccountsTest::visit(const QUrl& url, const HttpHeaders& headers) {
    const auto status = std::make_shared<int>(-1);
    sendRequest({.url = url, .headers = headers}, Queue::main(),
                [status](Result<HttpAnswer> answer) { *status = answer ? answer->status : 0; });
    EXPECT_TRUE(spinUntil([&] { return *status >= 0; }, patience));
    return *status;
}

void AccountsTest::authorize(const Ref<NMAccount>& account, bool inLoginFlow) {
    server(account->serviceType());
    if (account->serviceType() == twitter) return authorizeWithPin(account);
    const auto signIn = PendingSignIn::begin(account, [=](const QString& code) {
        account->networkService()->requestAccountAccessTokenWith(code, inLoginFlow);
    });
    ASSERT_TRUE(signIn) << signIn.error().localizedDescription().toStdString();
    ASSERT_EQ(visit(account->networkService()->loginUrl()), 200);
    ASSERT_TRUE(spinUntil([&] { return !(*signIn)->isPending(); }, patience));
}

void AccountsTest::authorizeWithPin(const Ref<NMAccount>& account) {
    QString page;
    const DesktopAnswerer before = setDesktopAnswerer([&](const QString&, const QStringList& what) {
        page = what.value(0);
        return true;
    });
    const auto twitterAccount = std::static_pointer_cast<NMTwitterAccount>(account);
    twitterAccount->requestAccessPin();
    settle();
    setDesktopAnswerer(before);
    if (!page.isEmpty() && visit(page) == 200) twitterAccount->requestAccessTokenWith(twitterPin);
}

Ref<NMAccount> AccountsTest::signIn(NMWebServiceProvider provider) {
    const auto account = newAccount(provider);
    authorize(account);
    settle();
    EXPECT_TRUE(manager.accountExists(account)) << log().toStdString();
    return manager.accountFor(account->uuid());
}

void AccountsTest::restart() {
    settle();
    NMDataStore::shared().waitUntilSaved();
    manager.accounts.clear();
    NMDataStore::shared().keychain().reload();
    manager.fetchAccounts();
}

// The main queue's turn comes last: a sign-in ends there.
void AccountsTest::settle() {
    const auto isQuiet = [] { return answerQueue().syncResult([] { return awaitedAnswers() == 0; }); };
    do {
        if (!spinUntil(isQuiet, patience)) FAIL() << "An answer is still awaited.";
        const auto hasRun = std::make_shared<bool>(false);
        Queue::main().async([hasRun] { Queue::main().async([hasRun] { *hasRun = true; }); });
        spinUntil([&] { return *hasRun; }, patience);
    } while (!isQuiet());
}

void AccountsTest::checkHourly() {
    clearNotifications();
    NotificationCenter::shared().post(NMAccountTokenExpirationCheckNotification);
    settle();
}

QList<QVariantMap> AccountsTest::errors() const {
    std::lock_guard lock(host_->mutex);
    return host_->errors;
}

QString AccountsTest::log() const {
    return host_->log;
}

int AccountsTest::count(const QString& notification) const {
    std::lock_guard lock(host_->mutex);
    return host_->counts.value(notification);
}

void AccountsTest::clearNotifications() {
    std::lock_guard lock(host_->mutex);
    host_->errors.clear();
    host_->counts.clear();
}

} // namespace vela::testing
