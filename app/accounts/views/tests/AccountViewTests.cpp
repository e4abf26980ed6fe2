#include "app/accounts/views/HYPINTextFieldHandler.h"
#include "app/accounts/views/NMAccountPreferencesViewController.h"
#include "app/accounts/views/NMIssueView.h"
#include "libs/accounts/kinds/NMScreen9Account.h"
#include "libs/accounts/signin/PendingSignIn.h"
#include "libs/accounts/store/NMDataStore.h"
#include "libs/accounts/testproviders/AccountsTest.h"
#include "libs/accounts/testproviders/ProviderPaths.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/data/Files.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Button.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/PopUpButton.h"

#include <QLabel>
#include <QLineEdit>
#include <QTcpServer>
#include <QTest>

namespace vela::testing {
namespace {

struct AccountsPane : AccountsTest {
    AccountsPane() {
        setHasDisplay(true);
        setDesktopAnswerer([this](const QString&, const QStringList& what) { return opened += what, true; });
        Alert::setAnswerer([this](Alert& alert) { return alerts += alert.messageText, Alert::FirstButton; });
    }
    ~AccountsPane() override {
        settle();
        pane.reset();
        Alert::setAnswerer({});
        setDesktopAnswerer({});
        setHasDisplay(false);
    }

    void open() {
        pane = make<NMAccountPreferencesViewController>();
        pane->view()->show();
        settle();
    }
    // Among what is shown, also in a sheet.
    template <typename T> T* find(const QString& name = {}) const {
        for (QWidget* each : pane->view()->findChildren<QWidget*>()) {
            const auto* button = qobject_cast<Button*>(each);
            const bool isNamed = name.isEmpty() || each->objectName() == name || (button && button->action() == name);
            if (auto* found = dynamic_cast<T*>(each); found && isNamed && each->isVisible()) return found;
        }
        return nullptr;
    }
    void click(const QString& name) {
        ASSERT_TRUE(spinUntil([&] { return find<QAbstractButton>(name); }, 30000)) << qPrintable(name);
        find<QAbstractButton>(name)->click();
    }
    void select() { find<OutlineView>()->selectRows({0}); }
    bool hasSheet() const { return find<QLabel>("description"); }

    Ref<NMAccountPreferencesViewController> pane;
    QStringList opened, alerts;
};

TEST_F(AccountsPane, AddsAnAccountThroughTheBrowserAndRemovesIt) {
    const QString redirect = server(twitch).redirectURI();
    open();
    click("Twitch");
    click("signInButtonClicked:");
    ASSERT_EQ(opened.size(), 1);
    EXPECT_EQ(visit(QUrl(redirect + "?code=forged&state=0")), 400);
    EXPECT_TRUE(hasSheet());
    EXPECT_EQ(visit(QUrl(opened[0])), 200);
    ASSERT_TRUE(spinUntil([&] { return find<OutlineView>()->rowCount() == 1; }, 30000));
    EXPECT_FALSE(hasSheet());

    select();
    click("deleteAccountButtonClicked:");
    EXPECT_TRUE(spinUntil([&] { return find<QAbstractButton>("Twitch"); }, 30000));
    EXPECT_TRUE(manager.accounts.isEmpty());
    EXPECT_EQ(alerts, QStringList("Account removal"));
}

TEST_F(AccountsPane, TellsWhyNoSignInCanBegin) {
    QTcpServer other;
    ASSERT_TRUE(other.listen(QHostAddress::LocalHost, quint16(QUrl(server(zoom).redirectURI()).port())));
    signIn(periscope);
    open();
    for (const auto& [service, text] : {std::pair("Vimeo", "To sign in to Vimeo"), {"Zoom", "Port "}}) {
        click(service);
        ASSERT_TRUE(hasSheet());
        EXPECT_TRUE(find<QLabel>("description")->text().startsWith(text));
        click("signInButtonClicked:");
        click("cancelButtonClicked:");
    }
    click("Periscope");
    EXPECT_TRUE(spinUntil([&] { return alerts == QStringList("Periscope Error."); }, 30000));
    EXPECT_FALSE(hasSheet());
    EXPECT_TRUE(opened.isEmpty());
}

TEST_F(AccountsPane, EscapeEndsThePendingSignIn) {
    server(youtube);
    open();
    click("YouTube");
    EXPECT_FALSE(PendingSignIn::state().isEmpty());
    QTest::keyClick(find<QLabel>("description")->window(), Qt::Key_Escape);
    EXPECT_TRUE(PendingSignIn::state().isEmpty());
}

TEST_F(AccountsPane, AuthorizeMakesTheAccountValidAgain) {
    const struct {
        NMWebServiceProvider provider;
        bool byBrowser;
    } cases[] = {{twitch, false},  {zoom, false},   {periscope, false}, {twitch, true},  {zoom, true},
                 {facebook, true}, {boxCast, true}, {screen9, true},    {youtube, true}, {periscope, true}};
    for (const auto& [provider, byBrowser] : cases) {
        SCOPED_TRACE(qPrintable(getStringKeyFor(provider) + (byBrowser ? " by browser" : "")));
        const auto account = signIn(provider);
        open();
        select();
        EXPECT_FALSE(find<NMIssueView>());
        account->isTokenValid = false;
        if (byBrowser) account->setRefreshToken("");
        click("fixIssueButtonClicked:");
        ASSERT_EQ(opened.size(), byBrowser);
        if (byBrowser) visit(QUrl(opened.takeFirst()));
        EXPECT_TRUE(spinUntil([&] { return account->isValid() && !find<NMIssueView>(); }, 30000));
        settle();
        manager.removeAccount(account);
    }
}

// Each with its own sentence, and with a button that leads out.
TEST_F(AccountsPane, SaysWhatIsKnownOfAnAccount) {
    const auto account = signIn(facebook);
    open();
    select();
    const auto status = [&] {
        for (const auto* each : pane->view()->findChildren<QLabel*>())
            if (each->isVisible() && QStringList{"Signed in", "Not asked yet"}.contains(each->text()))
                return each->text();
        return QString();
    };
    const auto issue = [&] {
        QStringList texts;
        if (const auto* view = find<NMIssueView>())
            for (const auto* each : view->findChildren<QLabel*>())
                if (each->isVisible()) texts += each->text();
        return texts.join(' ');
    };
    EXPECT_EQ(status(), "Signed in");
    account->contact = NMAccount::Contact::NotYet;
    account->isTokenValid = true;
    settle();
    EXPECT_EQ(status(), "Not asked yet");

    server(facebook).setOutOfOrder(true);
    account->checkTokenExpiration();
    EXPECT_TRUE(spinUntil([&] { return issue().startsWith("Facebook does not answer."); }, 30000))
        << qPrintable(issue());
    server(facebook).setOutOfOrder(false);
    click("fixIssueButtonClicked:");
    EXPECT_TRUE(spinUntil([&] { return status() == "Signed in"; }, 30000));

    server(facebook).expireAccessTokens();
    account->checkTokenExpiration();
    EXPECT_TRUE(spinUntil([&] { return issue().startsWith("Authorisation has expired."); }, 30000));

    // Somebody forgets a comma.
    ASSERT_TRUE(writeFileAtomically(WebServices::shared().path(), "{\"facebook\": {} \"twitch\": {}}"));
    WebServices::shared().load();
    account->isTokenValid = true;
    EXPECT_TRUE(spinUntil([&] { return issue().startsWith("Facebook is not set up on this computer."); }, 30000));
    EXPECT_TRUE(issue().contains("not valid JSON"));
    click("fixIssueButtonClicked:");
    EXPECT_TRUE(opened.value(0).endsWith("WebServices.json")) << qPrintable(opened.join(' '));
}

TEST_F(AccountsPane, AskNowAsksWhoIsNotAskedHourly) {
    const auto account = signIn(instagram);
    open();
    select();
    account->noteContact(false);
    click("fixIssueButtonClicked:");
    EXPECT_TRUE(spinUntil([&] { return account->contact() == NMAccount::Contact::Answered; }, 30000));
}

// A permission may be missing, though the service finds nothing wrong with the account.
TEST_F(AccountsPane, OneCanAlwaysSignInAgain) {
    const auto account = signIn(vimeo);
    const QString before = account->accessToken();
    open();
    select();
    click("signInAgain:");
    ASSERT_EQ(opened.size(), 1);
    visit(QUrl(opened[0]));
    EXPECT_TRUE(spinUntil([&] { return account->accessToken() != before; }, 30000));
    EXPECT_EQ(manager.accounts.size(), 1);
}

TEST_F(AccountsPane, WhatIsLostCanBeForgotten) {
    signIn(twitch);
    NMDataStore::shared().keychain().removeObjectForKey("accountsData");
    restart();
    open();
    click("forgetLostAccounts:");
    EXPECT_TRUE(spinUntil([&] { return !find<QAbstractButton>("forgetLostAccounts:"); }, 30000));
}

TEST_F(AccountsPane, WhatNothingUsesSaysSoBeforeOneRegistersThere) {
    open();
    click("Zoom");
    ASSERT_TRUE(hasSheet());
    EXPECT_TRUE(
        find<QLabel>("description")->text().startsWith("Nothing that comes with velaCast uses an account at Zoom."));
}

TEST_F(AccountsPane, AuthorizeAsSomebodyElseLeavesTheAccountToItsUser) {
    for (const NMWebServiceProvider provider : {twitch, youtube, vimeo, zoom, boxCast, screen9, facebook, periscope}) {
        SCOPED_TRACE(qPrintable(getStringKeyFor(provider)));
        const auto account = signIn(provider);
        const auto user = [&] {
            QVariantMap all = account->readableConfigurationDictionary();
            all.remove("REFRESH_TOKEN");
            return all;
        };
        open();
        select();
        const QVariantMap before = user();
        account->isTokenValid = false;
        account->setRefreshToken("");
        server(provider).setUser({"2002", "Bob", "bob@example.org"});
        click("fixIssueButtonClicked:");
        ASSERT_EQ(opened.size(), 1);
        visit(QUrl(opened.takeFirst()));
        settle();
        const int accounts = provider == facebook || provider == periscope ? 1 : 2; // they ask for its own user
        EXPECT_TRUE(spinUntil([&] { return manager.accounts.size() == accounts; }, 30000));
        EXPECT_EQ(user(), before);
        EXPECT_FALSE(account->isValid());
        settle();
        for (const auto& each : manager.accounts()) manager.removeAccount(each);
    }
}

TEST_F(AccountsPane, AnOutageBringsTheProblemBackButARefusalTheBrowser) {
    for (const auto& [provider, path] : {std::pair(zoom, "/oauth/token"), {twitch, "/oauth2/token"}}) {
        const auto account = signIn(provider);
        open();
        select();
        account->isTokenValid = false;
        server(provider).answerNext(path, {502, "<html>"});
        click("fixIssueButtonClicked:");
        EXPECT_TRUE(find<NMIssueView>()->isFixing());
        EXPECT_TRUE(spinUntil([&] { return !find<NMIssueView>()->isFixing(); }, 30000));
        EXPECT_TRUE(opened.isEmpty());

        server(provider).revokeRefreshTokens();
        click("fixIssueButtonClicked:");
        ASSERT_TRUE(spinUntil([&] { return !opened.isEmpty(); }, 30000));
        visit(QUrl(opened.takeFirst()));
        EXPECT_TRUE(spinUntil([&] { return account->isValid() && !find<NMIssueView>(); }, 30000));
        settle();
        manager.removeAccount(account);
    }
}

TEST_F(AccountsPane, TakesTwittersPinDigitByDigitOrPasted) {
    server(twitter);
    open();
    click("Twitter");
    QTest::keyClick(find<QPushButton>("signInButtonClicked:"), Qt::Key_Return);
    ASSERT_TRUE(spinUntil([&] { return !opened.isEmpty(); }, 30000));
    visit(QUrl(opened[0]));
    auto* pin = find<HYPINTextFieldHandler>();
    const auto fields = pin->findChildren<QLineEdit*>();
    QTest::keyClicks(fields[0], "x4");
    EXPECT_EQ(pin->window()->focusWidget(), fields[1]);
    fields[1]->insert("000");
    EXPECT_EQ(pin->stringValue(), "4");
    fields[1]->insert("０１２345699"); // the first of them by an input method
    EXPECT_EQ(pin->stringValue(), twitterDigits);
    fields[6]->clear();
    QTest::keyClicks(fields[6], twitterDigits.last(1));
    ASSERT_TRUE(pin->window()->focusWidget());
    QTest::keyClick(pin->window()->focusWidget(), Qt::Key_Return);
    EXPECT_TRUE(spinUntil([&] { return manager.accounts.size() == 1 && !hasSheet(); }, 30000));
}

TEST_F(AccountsPane, TheWebAccountsAreThereAfterANewSignIn) {
    signIn(screen9);
    restart();
    settle();
    const auto account = std::static_pointer_cast<NMScreen9Account>(manager.accounts.at(0));
    account->webAccounts.clear(); // as when the token had expired at launch
    authorize(newAccount(screen9));
    settle();
    EXPECT_EQ(account->webAccounts().size(), 2);
}

TEST_F(AccountsPane, KeepsTheChosenWebAccountOverARestart) {
    signIn(screen9);
    open();
    select();
    click("refreshWebAccountsButtonClicked:");
    ASSERT_TRUE(spinUntil([&] { return find<PopUpButton>()->isEnabled(); }, 30000));
    auto* popUp = find<PopUpButton>();
    ASSERT_EQ(popUp->count(), 2);
    popUp->setCurrentIndex(1);
    Q_EMIT popUp->activated(1);
    settle();
    restart();
    settle();
    EXPECT_EQ(static_cast<NMScreen9Account&>(*manager.accounts.at(0)).accountId(), "12");
}

TEST_F(AccountsPane, AFailedReloadOfWebAccountsEndsWithTheOldOnes) {
    signIn(screen9);
    open();
    select();
    settle();
    server(screen9).answerNext("/access", LocalProvider::Reply::json(QVariantMap{{"error", "Maintenance"}}));
    click("refreshWebAccountsButtonClicked:");
    ASSERT_TRUE(spinUntil([&] { return find<PopUpButton>()->isEnabled(); }, 30000));
    EXPECT_EQ(find<PopUpButton>()->count(), 2);
}

TEST_F(AccountsPane, CopiesFacebooksPermissions) {
    signIn(facebook);
    open();
    select();
    Alert::setAnswerer([](Alert&) { return Alert::SecondButton; });
    click("checkPermissionsButtonClicked:");
    EXPECT_TRUE(spinUntil([&] { return clipboardItems().size() == 1; }, 30000));
}

} // namespace
} // namespace vela::testing
