#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowSettings.h"
#include "app/kinds/capture/tests/WebSourceTest.h"
#include "app/kinds/capture/views/web/HYWebBrowserWindowSettingsViewController.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/UndoManager.h"
#include "platform/ui/Alert.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/TextField.h"
#include "platform/ui/Views.h"
#include "platform/web/WebPage.h"

#include <QJsonDocument>
#include <QTest>

namespace vela {
namespace {

struct WebViews : testing::WebSourceTest {
    const bool hadDisplay = hasDisplay();
    WebViews() { setHasDisplay(true); }
    ~WebViews() override {
        setHasDisplay(hadDisplay);
        Alert::setAnswerer({});
    }
    static void enter(QWidget* within, const char* name, const QString& text) {
        auto* field = within->findChild<TextField*>(name);
        field->selectAll();
        QTest::keyClicks(field, text);
        QTest::keyClick(field, Qt::Key_Return);
    }
};

TEST_F(WebViews, TheWindowBrowsesAndGivesThePageBack) {
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    ASSERT_TRUE(shows({0, 0}, red));
    ASSERT_TRUE(source->performAction("openwebbrowser"));
    WebPage& page = *source->pageHost()->page();
    QWidget* window = page.view()->window();
    EXPECT_EQ(window->windowTitle(), "Web Browser");
    QApplication::setActiveWindow(window);
    window->findChild<TextField*>("websiteSearchTextField")->setFocus();
    enter(window, "websiteSearchTextField", server.url("/next"));
    EXPECT_TRUE(eventually([&] { return source->pageHost()->address() == server.url("/next"); }));

    window->findChild<QAbstractButton*>("toggleCropWebsizeButtonClicked:")->click();
    QWidget* surface = page.view()->focusProxy();
    QTest::mousePress(surface, Qt::LeftButton, {}, {395, 100});
    QTest::mouseMove(surface, {365, 100});
    QTest::mouseRelease(surface, Qt::LeftButton, {}, {365, 100});
    EXPECT_EQ(source->cropEdges(), CropEdges{.right = 30});

    window->close();
    page.evaluate("document.querySelector('div').click()");
    EXPECT_TRUE(shows({0, 0}, green));
    EXPECT_EQ(picture().size(), QSize(370, 200));
    EXPECT_EQ(source->websiteURL(), server.url("/next"));
}

// A scoreboard asks before it begins anew.
TEST_F(WebViews, APagesQuestionIsAnsweredByItsUser) {
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    ASSERT_TRUE(shows({0, 0}, red));
    ASSERT_TRUE(source->openWebsitePanel());
    WebPage& page = *source->pageHost()->page();
    page.evaluate("document.querySelector('div').onclick = function() {"
                  "    if (confirm('Reset?')) this.style.background = '#0f0';"
                  "    document.body.style.background = '#0f0'; };"
                  "document.body.style.background = '#f00'"); // a click must not overtake that
    ASSERT_TRUE(shows({200, 50}, red));
    const auto press = [&] { QTest::mouseClick(page.view()->focusProxy(), Qt::LeftButton, {}, {50, 50}); };
    auto* yes = page.view()->window()->findChild<QAbstractButton*>("agree:");
    press();
    ASSERT_TRUE(shows({200, 50}, green)); // it goes on
    ASSERT_TRUE(eventually([&] { return yes->isVisible(); }));
    EXPECT_EQ(picture().pixel(0, 0), red);
    yes->click();
    EXPECT_FALSE(yes->isVisible());
    press();
    EXPECT_TRUE(shows({0, 0}, green));

    page.evaluate("document.querySelector('div').style.background = 'red'");
    ASSERT_TRUE(shows({0, 0}, red));
    for (const char* event : {"mousedown", "mouseup"}) // by a composition, where nobody could answer
        source->processMetaData({{"mouseEvent", QVariantMap{{"event", event}, {"x", 0.1}, {"y", 0.1}}}});
    EXPECT_TRUE(shows({0, 0}, green));
}

TEST_F(WebViews, ATypedAddressStaysWhereverThePageGoes) {
    const auto settings = viewFor(source);
    enter(settings->view(), "websiteURL", server.url("/typed"));
    ASSERT_TRUE(eventually([&] { return source->currentURL() == server.url("/typed"); }));
    source->pageHost()->page()->evaluate("location = '/link'");
    EXPECT_TRUE(eventually([&] { return source->currentURL() == server.url("/link"); }));
    ASSERT_TRUE(source->openWebsitePanel());
    const QWidget* browser = source->pageHost()->page()->view()->window();
    QTest::keyClick(browser->findChild<QLineEdit*>("websiteSearchTextField"), Qt::Key_Return); // loads it anew
    EXPECT_EQ(source->websiteURL(), server.url("/typed"));
    settings->view()->findChild<QAbstractButton*>("useCurrentUrlAsStartUrlButtonClicked:")->click();
    EXPECT_EQ(source->websiteURL(), server.url("/link"));
}

// Two pages of one server, and one whose address brings the login along.
// Tells whether the last window that opened leaves the keyboard where it is.
class QuietWatch : public QObject {
public:
    QuietWatch() { qApp->installEventFilter(this); }
    std::optional<bool> isQuiet;

private:
    bool eventFilter(QObject* object, QEvent* event) override {
        const auto* window = event->type() == QEvent::Show ? qobject_cast<QWidget*>(object) : nullptr;
        if (window && window->isWindow()) isQuiet = window->testAttribute(Qt::WA_ShowWithoutActivating);
        return false;
    }
};

TEST_F(WebViews, ARequestFromElsewhereLeavesTheKeyboardWhereItIs) {
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    ASSERT_TRUE(shows({0, 0}, red));
    for (const bool isPhone : {true, false}) {
        std::optional<ChangesFromElsewhere> phone;
        if (isPhone) phone.emplace();
        const QuietWatch watch;
        ASSERT_TRUE(source->performAction("openwebbrowser"));
        EXPECT_EQ(watch.isQuiet, isPhone);
        source->closeWebsitePanel();
    }
}

TEST_F(WebViews, APageWithALoginAsksInTheBrowserAndTheShowKeepsIt) {
    testing::LocalServer guarded([](const testing::LocalServer::Request& request,
                                    testing::LocalServer::Client& client) {
        const QByteArray login = "Basic " + QByteArray("ada:s3cret & \xc3\xbc").toBase64();
        EXPECT_NE(request.headers.value("authorization"), "Basic Og==") << "an attempt without a name";
        if (request.headers.value("authorization") == login)
            return client.answer(200, "<p>Scores</p>", {"Content-Type: text/html"});
        client.answer(401, "Who is there?", {"WWW-Authenticate: Basic realm=\"Scores\"", "Content-Type: text/html"});
    });
    const QString address = guarded.url("/scores");
    const auto host = source->pageHost();
    source->websiteURL = address;
    ASSERT_TRUE(eventually([&] { return !host->loginServer().isEmpty(); }));
    EXPECT_TRUE(host->failure().contains("name and a password"));
    const auto other = make<HYWebBrowserSource>(show);
    other->websiteURL = guarded.url("/clock");
    ASSERT_TRUE(eventually([&] { return !other->pageHost()->loginServer().isEmpty(); }));

    ASSERT_TRUE(source->openWebsitePanel());
    QWidget* window = host->page()->view()->window();
    auto* name = window->findChild<TextField*>("loginName");
    ASSERT_TRUE(name && name->isVisible());
    for (const char* password : {"wrong", "s3cret & ü"}) {
        name->setText("ada");
        window->findChild<TextField*>("loginPassword")->setText(password);
        window->findChild<QAbstractButton*>("signIn:")->click();
        ASSERT_TRUE(eventually([&] { return host->address() == address || !host->loginServer().isEmpty(); }));
        EXPECT_EQ(host->failure().contains("refused"), password == QByteArray("wrong"));
    }
    EXPECT_TRUE(eventually([&] { return host->address() == address && host->failure().isEmpty(); }));
    EXPECT_FALSE(name->isVisible());
    EXPECT_TRUE(eventually([&] { return other->pageHost()->address() == guarded.url("/clock"); }));

    const QVariantMap stored = source->dictionaryRepresentation();
    EXPECT_FALSE(QString(QJsonDocument::fromVariant(stored).toJson()).contains("s3cret"));
    PageLogins locked;
    locked.open("elsewhere:text");
    EXPECT_FALSE(locked.seal().isEmpty());
    PageLogins::forgetAll();
    EXPECT_TRUE(locked.seal().isEmpty());
    const auto restored = make<HYWebBrowserSource>(show);
    restored->setIdentifier(source->identifier());
    ASSERT_TRUE(restored->setupWithProperties(stored));
    EXPECT_EQ(restored->logins().find(QUrl(address))->password, "s3cret & ü");
    restored->websiteURL = QString(address).replace("//", "//bob:p%40ss@");
    EXPECT_EQ(restored->websiteURL(), address);
    EXPECT_EQ(restored->logins().find(QUrl(address))->password, "p@ss");
    for (const auto& each : {other, restored}) each->cleanup();
}

TEST_F(WebViews, SizesFollowTheShowAndMayExceedTheScreen) {
    const auto showSettings = show->showController->showSettings;
    showSettings->width = 320;
    showSettings->height = 180;
    QWidget window;
    const auto sizes = make<HYWebBrowserWindowSettingsViewController>(source, &window);
    auto* popUp = sizes->view()->findChild<PopUpButton*>();
    EXPECT_EQ(popUp->currentIndex(), popUp->count() - 1);
    enter(sizes->view(), "websiteWidthTextField", "wide");
    EXPECT_EQ(source->originalWebViewSize(), QSize(400, 200));
    enter(sizes->view(), "websiteWidthTextField", "3000");
    EXPECT_EQ(source->originalWebViewSize(), QSize(3000, 200));
    enter(sizes->view(), "websiteWidthTextField", "500");
    EXPECT_EQ(source->originalWebViewSize(), QSize(500, 200));

    popUp->setCurrentIndex(0);
    Q_EMIT popUp->activated(0);
    EXPECT_EQ(source->originalWebViewSize(), QSize(320, 180));
    showSettings->width = 480;
    NotificationCenter::shared().post(HYDocumentVideoSizeDidChangeNotification, show.get());
    EXPECT_TRUE(eventually([&] { return source->originalWebViewSize() == QSize(480, 180); }));
    EXPECT_EQ(popUp->currentText(), "Document size (480x180)");
}

} // namespace
} // namespace vela
