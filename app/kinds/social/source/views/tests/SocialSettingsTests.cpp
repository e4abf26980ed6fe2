#include "app/kinds/social/source/tests/SocialSourceTest.h"
#include "app/kinds/social/source/views/HYSocialSourceServiceSettingsViewController.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/TextField.h"
#include "platform/ui/Views.h"

#include <QLabel>

using namespace vela;
using namespace vela::testing;

namespace {

struct SocialSettings : SocialSourceTest {
    Ref<ViewController> settings;

    void TearDown() override {
        settings.reset();
        SocialSourceTest::TearDown();
    }
    PopUpButton& popUp(const char* action) { return *settings->view()->findChild<PopUpButton*>(action); }
    void choose(const char* action, const QString& title) {
        PopUpButton& button = popUp(action);
        ASSERT_GE(button.findText(title), 0) << qPrintable(title);
        button.setCurrentIndex(button.findText(title));
        Q_EMIT button.activated(button.currentIndex());
    }
    bool comesToShow(const char* action, const QString& title) {
        return eventually([&] { return popUp(action).currentText().trimmed() == title; });
    }
};

} // namespace

TEST_F(SocialSettings, ANewSourceTakesTheFirstAccountAndWaitsForAChat) {
    const auto source = addSource();
    source->setCreator(HYSourceOfCreation::User);
    settings = viewFor(source);
    EXPECT_EQ(popUp("servicePopupChanged:").currentText(), "YouTube - Ann");
    ASSERT_TRUE(comesToShow("targetWasSelected:", "Please select"));
    EXPECT_FALSE(source->service->configuration()) << "what is written there could go on air";
    choose("targetWasSelected:", "Morning");
    EXPECT_EQ(source->summaryLine(), "Morning Live Chat");

    // The list for the first of two quick choices comes, but counts no more.
    choose("contentTypeWasSelected:", "Live Chat");
    choose("contentTypeWasSelected:", "Live Broadcast Statistics");
    ASSERT_TRUE(comesToShow("targetWasSelected:", "Please select"));
    settle();
    EXPECT_FALSE(source->service->configuration()) << "the chat is left";
    choose("targetWasSelected:", "Evening");
    ASSERT_TRUE(eventually([&] { return source->service->data().contains("liveBroadcastStatistics"); }));
    const auto running = std::static_pointer_cast<YouTube>(source->service())->ownConfiguration();
    EXPECT_EQ(running->resource.identifier, "b");

    settings = viewFor(source);
    ASSERT_TRUE(comesToShow("targetWasSelected:", "Evening"));
    EXPECT_EQ(source->service->configuration(), running);

    manager.removeAccount(ann);
    ASSERT_TRUE(comesToShow("servicePopupChanged:", "None"));
    EXPECT_FALSE(source->service());
    EXPECT_GE(popUp("servicePopupChanged:").findText("Set Up Accounts in Preferences..."), 0);
}

TEST_F(SocialSettings, NoneAlsoForgetsAnAccountThatIsNotSignedIn) {
    const auto source = addSource();
    source->setAccount(ann);
    source->service->start(chat("a"));
    manager.removeAccount(ann);
    settings = viewFor(source);
    ASSERT_TRUE(source->dictionaryRepresentation().contains("account")) << "it may come back";
    choose("servicePopupChanged:", "None");
    for (const char* key : {"account", "serviceConfiguration"})
        EXPECT_FALSE(source->dictionaryRepresentation().contains(key)) << key;
    EXPECT_TRUE(eventually([&] { return source->troubles->isEmpty(); }));
}

TEST_F(SocialSettings, FacebookOffersItsListsAndChecksATypedID) {
    faceBook.setPage({.id = "5", .name = "Club"});
    faceBook.setLiveVideo({.id = "77", .ownerID = "5", .title = "Live"});
    const auto service = facebookService();
    settings = viewFor(service);
    static_cast<HYSocialSourceServiceSettingsViewController&>(*settings).configurationChangeHandler =
        [service](const SocialConfiguration& chosen) { service->start(chosen); };
    settings->view();
    ASSERT_TRUE(eventually([&] { return service->summary() == "Live Comments & Reactions"; }));
    choose("contentTypeChanged:", "Page Likes");
    ASSERT_TRUE(comesToShow("targetSelectionChanged:", "Club"));
    EXPECT_EQ(service->name(), "Club Likes");

    choose("contentTypeChanged:", "Post Reactions");
    const auto typing = [&](const QString& id, const QString& status) {
        Q_EMIT settings->view()->findChild<TextField*>()->textEdited(id);
        return eventually([&] { return settings->view()->findChild<QLabel*>("status")->text() == status; });
    };
    ASSERT_TRUE(typing("5", "Resource is not a post."));
    EXPECT_FALSE(service->configuration());
    ASSERT_TRUE(typing("123", "Resource is valid."));
    EXPECT_EQ(service->dictionaryRepresentation(), (QVariantMap{{"rawValue", 2}, {"associatedValue", "123"}}));
}
