#include "libs/accounts/NMAccountFactory.h"
#include "libs/accounts/store/NMDataStore.h"
#include "libs/accounts/testproviders/AccountsTest.h"
#include "libs/accounts/web/OAuth1.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/Secrets.h"
#include "platform/data/UserDefaults.h"

#include <QTemporaryDir>
#include <QThread>
#include <thread>

namespace vela::testing {

namespace {

using Map = QVariantMap;

// Real ones that can be out of reach.
struct UnreliableSecrets : Secrets {
    SecretReading read(const QString& service, const QString& account) const override {
        const SecretReading reading = real->read(service, account);
        isWaitedFor = holdsBack.load();
        for (int i = 0; holdsBack && i < 3000; ++i) QThread::msleep(10);
        isWaitedFor = false;
        return canRead ? reading : hidden(service, account, failure, reading.later());
    }
    Result<void> write(const SecretReading& reading, const std::optional<QByteArray>& secret) override {
        return canWrite ? real->write(reading, secret) : failure;
    }

    std::atomic<bool> canRead = true, canWrite = true;
    std::atomic<bool> holdsBack = false; // what it has read, for half a minute at most
    mutable std::atomic<bool> isWaitedFor = false;
    const Error failure{SecretErrorDomain, SecretsLocked};
    QTemporaryDir folder;
    const std::unique_ptr<Secrets> real = inFolder(folder.filePath("secrets"));
};

const QString itemService = "com.nemba.nmkeychainstore";

} // namespace

TEST(KeychainStore, JoinsWhatIsNewWithWhatItCouldNotRead) {
    UnreliableSecrets secrets;
    const auto accounts = [](NMKeychainStore& store) { return store.objectForKey("accounts").toMap(); };
    NMKeychainStore("store", &secrets).setObject(Map{{"old", 1}}, "accounts");
    secrets.canRead = false;
    {
        NMKeychainStore store("store", &secrets);
        store.setObject(Map{{"new", 2}, {"wrong", 3}}, "accounts");
        EXPECT_TRUE(store.obstacle());
        EXPECT_TRUE(store.synchronizeAndWait()) << "apart";
    }
    NMKeychainStore store("store", &secrets); // after another start
    EXPECT_EQ(accounts(store), (Map{{"new", 2}, {"wrong", 3}}));
    store.setObject(Map{{"new", 4}}, "accounts");
    secrets.canRead = true;
    store.load();
    EXPECT_FALSE(store.obstacle());
    EXPECT_EQ(accounts(store), (Map{{"old", 1}, {"new", 4}}));
    EXPECT_TRUE(store.synchronizeAndWait());
    store.setObject(Map{{"new", 4}}, "accounts");
    EXPECT_TRUE(store.synchronizeAndWait());
    NMKeychainStore last("store", &secrets);
    EXPECT_EQ(accounts(last), (Map{{"new", 4}})) << "what was removed stays away";
}

TEST(KeychainStore, HasItsValuesWhileTheSecretsHoldTheirAnswerBack) {
    for (const bool isWriting : {false, true}) {
        SCOPED_TRACE(isWriting);
        UnreliableSecrets secrets;
        NMKeychainStore("store", &secrets).setObject(Map{{"old", 1}}, "accounts");
        secrets.canRead = false;
        NMKeychainStore store("store", &secrets);
        EXPECT_TRUE(store.obstacle());
        secrets.canRead = true;
        secrets.holdsBack = true;
        store.setObject(Map{{"new", 2}, {"changed", 3}}, "accounts");
        std::jthread asking([&] { isWriting ? store.synchronize() : store.load(); });
        EXPECT_TRUE(spinUntil([&] { return secrets.isWaitedFor.load(); }));
        EXPECT_TRUE(store.obstacle());
        store.setObject(Map{{"new", 2}, {"changed", 4}}, "accounts");
        EXPECT_TRUE(secrets.isWaitedFor) << "the store has waited, too";
        secrets.holdsBack = false;
        asking.join();
        EXPECT_TRUE(store.synchronizeAndWait());
        EXPECT_EQ(NMKeychainStore("store", &secrets).objectForKey("accounts").toMap(),
                  (Map{{"old", 1}, {"new", 2}, {"changed", 4}}));
    }
}

TEST(KeychainStore, TriesAFailedWriteAgainAndKeepsNoEmptyItem) {
    UnreliableSecrets secrets;
    NMKeychainStore store("store", &secrets);
    secrets.canWrite = false;
    store.setObject("token", "key");
    EXPECT_FALSE(store.synchronizeAndWait());
    secrets.canWrite = true;
    EXPECT_TRUE(spinUntil([&] { return bool(secrets.get(itemService, "store")); }, 30000));
    store.removeObjectForKey("key");
    EXPECT_TRUE(store.synchronizeAndWait());
    EXPECT_EQ(secrets.get(itemService, "store").error().code(), SecretNotFound);
}

TEST(KeychainStore, SetsADamagedItemAside) {
    UnreliableSecrets secrets;
    ASSERT_TRUE(secrets.set(itemService, "store", "bplist00 torn"));
    NMKeychainStore("store", &secrets).setObject(1, "key");
    EXPECT_EQ(secrets.get(itemService, "store.damaged").valueOr({}), "bplist00 torn");
    EXPECT_EQ(NMKeychainStore("store", &secrets).objectForKey("key"), 1);
}

struct Manager : AccountsTest {
    Ref<NMAccount> add(NMWebServiceProvider provider, const Map& dictionary) {
        const auto account = NMAccountFactory::shared().createAccountFor({}, dictionary, provider);
        manager.insertObject(account, 0);
        manager.saveAccounts();
        return account;
    }
    static Map stored() { return NMDataStore::shared().keychain().objectForKey("accountsData").toMap(); }
};

TEST_F(Manager, EachServiceKeepsItsOwnKeys) {
    const Map common{{"USERNAME", "ann"}, {"PASSWORD", ""}, {"ACCESS_TOKEN", "a"},  {"REFRESH_TOKEN", "r"},
                     {"IDENTIFIER", "1"}, {"EMAIL", "e"},   {"USER_IMAGE_URL", "u"}};
    const std::map<NMWebServiceProvider, Map> own{
        {periscope, {{"TWITTER_ID", "2"}, {"TWITTER_USERNAME", "t"}, {"DISPLAY_USERNAME", "d"}}},
        {boxCast, {{"BOXCAST_RTMP", true}}},
        {screen9, {{"SCREEN9_ACCOUNT_ID", "3"}, {"SCREEN9_ACCOUNT_NAME", "n"}, {"SCREEN9_USER_ID", "4"}}},
        {twitter, {{"OA_TOKEN", OAuth1Token{"k", "s"}.stored()}}},
        {zoom, {}}};
    Map all = common;
    for (const auto& [provider, keys] : own) all.insert(keys);
    for (const auto& [provider, keys] : own) add(provider, all);
    restart();
    for (auto [provider, keys] : own) {
        keys.insert(provider == twitter ? Map{{"USERNAME", "ann"}} : common);
        EXPECT_EQ(manager.accountsFor(provider).at(0)->dictionary(), keys) << int(provider);
    }
    EXPECT_EQ(manager.accountsFor(twitter)[0]->readableConfigurationDictionary(),
              (Map{{"USERNAME", "ann"}, {"ACCESS_TOKEN", "k"}}));

    const auto account = manager.accountsFor(boxCast)[0];
    account->configure({{"USERNAME", 5}, {"REFRESH_TOKEN", 5}, {"BOXCAST_RTMP", "no"}, {"EMAIL", "later"}});
    EXPECT_TRUE(account->userName().isNull());
    EXPECT_EQ(account->refreshToken(), "r");
    EXPECT_TRUE(account->isValid());
    EXPECT_EQ(account->email(), "later");
}

TEST_F(Manager, CarriesOverWhatItCannotLoadButNotWhatWasRemoved) {
    const QString unknown = "11111111-2222-3333-4444-555555555555";
    NMDataStore& store = NMDataStore::shared();
    store.saveObject(Map{{unknown, Map{{"ACCESS_TOKEN", "kept"}}}}, "accountsData", NMDataStore::Sensitive);
    store.saveObject(Map{{unknown, "A Later Service"}}, "accounts.plist", NMDataStore::Public);
    const auto removed = add(twitch, {{"USERNAME", "bob"}});
    add(twitch, {{"USERNAME", "ann"}});
    add(twitch, {{"USERNAME", "ann"}});
    restart();
    manager.fetchAccounts();
    EXPECT_EQ(manager.accounts.size(), 2);
    clearNotifications();
    manager.removeAccount(manager.accountFor(removed->uuid()));
    manager.removeAccount(removed);
    EXPECT_EQ(count(traitsOf(twitch).accountDidChangeNotificationString), 1);
    restart();
    ASSERT_EQ(manager.accounts.size(), 1);
    EXPECT_EQ(stored().keys(), (Map{{unknown, 0}, {manager.accounts.at(0)->uuidString(), 0}}.keys()));
    EXPECT_EQ(store.loadObjectFromPublicDataStoreFor("accounts.plist").toMap().keys(), stored().keys());
}

TEST_F(Manager, AccountsWhoseTokensAreGoneAreNamedUntilTheUserSignsInAgain) {
    add(twitch, {{"USERNAME", "ann"}});
    NMDataStore::shared().keychain().removeObjectForKey("accountsData");
    restart();
    EXPECT_TRUE(manager.accounts.isEmpty());
    EXPECT_TRUE(manager.obstacle().localizedDescription().contains("sign in to Twitch"));
    const auto again = add(twitch, {{"USERNAME", "ann"}});
    EXPECT_FALSE(manager.obstacle());
    manager.removeAccount(again);
    EXPECT_TRUE(manager.obstacle());
    manager.forgetLostAccounts();
    EXPECT_FALSE(manager.obstacle());
    restart();
    EXPECT_FALSE(manager.obstacle());
}

TEST_F(Manager, ADamagedIndexCostsNoToken) {
    const auto first = add(twitch, {{"USERNAME", "ann"}});
    NMDataStore::shared().waitUntilSaved();
    const QString index = applicationSupportFolder() + "/accounts.plist";
    ASSERT_TRUE(writeFileAtomically(index, "torn"));
    restart();
    add(zoom, {{"USERNAME", "bob"}});
    NMDataStore::shared().waitUntilSaved();
    EXPECT_TRUE(stored().contains(first->uuidString()));
    EXPECT_EQ(readFile(index + ".damaged").valueOr({}), "torn");
}

TEST_F(Manager, ConvertsOldAccountsOnce) {
    const auto keys = std::make_shared<NMAccountConstantsCompatibility>();
    keys->twitchKeychainTokenKey = keys->youTubeKeychainTokenKey = "token";
    keys->twitchKeychainScreenNameKey = "name";
    manager.setDelegateOfCompatibility(keys);
    NMDataStore::shared().keychain().setObject("t", "token");
    NMDataStore::shared().keychain().setObject("ann", "name");
    UserDefaults::standard().remove("oldAccountsLoaded");
    restart();
    ASSERT_EQ(manager.accounts.size(), 1);
    EXPECT_EQ(stored().values(), (QVariantList{Map{{"ACCESS_TOKEN", "t"}, {"USERNAME", "ann"}}}));
    manager.removeObjectFromAccountsAtIndex(0);
    restart();
    EXPECT_TRUE(manager.accounts.isEmpty());
}

TEST_F(Manager, FindsAccountsAndDuplicates) {
    const auto ann = add(boxCast, {{"USERNAME", "Ann McCoy"}});
    EXPECT_EQ(manager.accountExistsFor("BoxCast", "Ann McCoy"), ann);
    EXPECT_FALSE(manager.accountExistsFor("boxcast", "Ann McCoy"));
    EXPECT_TRUE(manager.accountExistsForProviderName("bOXCAST"));
    EXPECT_EQ(manager.accountsForName("ann mccoy", "BoxCast").size(), 1);
    EXPECT_FALSE(manager.areAllAccountsValid()) << "without the add-on";

    add(screen9, {{"USERNAME", "ann"}, {"EMAIL", "a"}});
    add(youtube, {{"USERNAME", "ann"}});
    const std::tuple<NMWebServiceProvider, Map, bool> cases[] = {
        {boxCast, {{"USERNAME", "Ann McCoy"}}, true},
        {boxCast, {{"USERNAME", "ann mccoy"}}, false},
        {boxCast, {}, false},
        {zoom, {{"USERNAME", "Ann McCoy"}}, false},
        {screen9, {{"USERNAME", "ann"}, {"EMAIL", "a"}}, true},
        {screen9, {{"USERNAME", "ann"}, {"EMAIL", "b"}}, false},
        {youtube, {{"USERNAME", "ann"}}, false}};
    for (const auto& [provider, dictionary, isDuplicate] : cases)
        EXPECT_EQ(NMAccountFactory::shared().createAccountFor({}, dictionary, provider)->isDuplicate(false),
                  isDuplicate)
            << int(provider);
}

// Whoever changes his name at the service may have that of another account afterwards.
TEST_F(Manager, AccountsThatHaveComeToBearOneNameStay) {
    const QStringList identifiers{"1", "2"};
    for (const QString& each : identifiers) add(vimeo, {{"USERNAME", "ann"}, {"IDENTIFIER", each}});
    restart();
    EXPECT_EQ(manager.accounts.size(), 2);
    for (const QString& each : identifiers) {
        const Map again{{"USERNAME", "ann"}, {"IDENTIFIER", each}};
        const auto stored = NMAccountFactory::shared().createAccountFor({}, again, vimeo)->findDuplicate();
        ASSERT_TRUE(stored);
        EXPECT_EQ(stored->identifier(), each) << "whom a new sign-in renews";
    }
}

TEST_F(Manager, ShowsAnErrorOnce) {
    const auto texts = [](const QString& a, const QString& b, const QString& c) {
        return Map{{ErrorDescriptionKey, a}, {ErrorFailureReasonKey, b}, {ErrorRecoverySuggestionKey, c}};
    };
    EXPECT_TRUE(manager.isErrorAllowed(texts("a", "b", "c")));
    EXPECT_FALSE(manager.isErrorAllowed(texts("a", "b", "c")));
    EXPECT_TRUE(manager.isErrorAllowed(texts("a", "z", "c")));
    manager.forgetLastError();
    EXPECT_TRUE(manager.isErrorAllowed(texts("a", "z", "c")));
}

TEST_F(Manager, EveryServiceHasItsIconAndAUsersPictureComesLater) {
    for (const auto& account : manager.availableAccounts()) {
        EXPECT_FALSE(account->image().isNull()) << account->serviceImageName().toStdString();
        EXPECT_TRUE(account->serviceImageURL().isLocalFile());
    }
    server(youtube).on("GET", "/picture.png", [](const auto&) { return Reply{200, "P1 2 1 0 1\n"}; });
    const auto account = signIn(youtube);
    account->image();
    EXPECT_TRUE(spinUntil([&] { return account->userImage().width() == 2; }, 30000));
}

} // namespace vela::testing
