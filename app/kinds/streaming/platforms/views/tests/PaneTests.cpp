#include "../../tests/PlatformTest.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/core/document/ShowChanges.h"
#include "libs/accounts/web/WebServices.h"
#include "libs/social/SocialReading.h"
#include "platform/data/Files.h"
#include "platform/data/Json.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"
#include "platform/ui/WindowController.h"

#include <QCheckBox>
#include <QLabel>
#include <QScopedValueRollback>

namespace vela::testing {
namespace {

// With VELA_GALLERY it leaves pictures in that folder.
struct Panes : PlatformTest {
    Ref<Output> output;
    Ref<ViewController> pane;

    Panes() { HYTheme::sharedTheme().applyToApplication(); }
    ~Panes() override { pane.reset(); }
    void present(const Ref<ViewController>& controller, const QString& name) {
        pane = controller;
        pane->view()->setFixedWidth(407);
        pane->view()->show();
        settleServices();
        pane->view()->adjustSize();
        if (const QString gallery = qEnvironmentVariable("VELA_GALLERY"); !gallery.isEmpty())
            pane->view()->grab().save(gallery + '/' + name + ".png");
    }
    void open(NMWebServiceProvider provider) {
        output = addOutput(provider);
        present(viewFor(output->streamSettings()), traitsOf(provider).word);
    }
    template <typename T> T* find(const QString& name) { return pane->view()->findChild<T*>(name); }
    std::string menu() {
        const auto* popUp = find<PopUpButton>("platformChoice");
        QStringList titles;
        for (int i = 0; i < popUp->count(); ++i)
            titles.append((i == popUp->currentIndex() ? "*" : "") + popUp->itemText(i).trimmed());
        return titles.join('|').toStdString();
    }
    void choose(const QString& title) {
        auto* popUp = find<PopUpButton>("platformChoice");
        popUp->setCurrentIndex(popUp->findText(title, Qt::MatchContains));
        Q_EMIT popUp->activated(popUp->currentIndex());
        settleServices();
    }
};

TEST_F(Panes, ListWhatThePlatformOffersAndKeepTheChoice) {
    const struct {
        NMWebServiceProvider provider;
        const char *first, *pick, *picked;
    } cases[] = {{twitch, "*Berlin|Oslo|Vienna", "Oslo", "*Oslo"},
                 {youtube, "*Please select|Morning|News||Create New Broadcast…", "News", "Morning|*News"},
                 {facebook, "Ann|*News Feed|Club||Bakery|News Feed||Theatre|News Feed", "Club", "*Club"},
                 {boxCast, "Church|*Service||Concert", "Concert", "*Concert"},
                 {screen9,
                  "*2030-12-30 18:00:00 +0000 (Hall 5)|2030-12-30 18:00:00 +0000 (Hall 6)||Quickchannel Console...",
                  "Hall 6", "|*2030"}};
    for (const auto& [provider, first, pick, picked] : cases) {
        open(provider);
        EXPECT_EQ(menu(), first);
        show->changes().setStored(show->changes().gather());
        choose(pick);
        EXPECT_TRUE(show->changes().areThere());
        present(viewFor(output->streamSettings()), traitsOf(provider).word + "-chosen");
        EXPECT_THAT(menu(), ::testing::HasSubstr(picked));
        pane.reset();
        EXPECT_TRUE(output->streamSettings()->ready());
    }
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_THAT(alerts[0].toStdString(), ::testing::HasSubstr("The group \"Club\" has not added"));
}

TEST_F(Panes, WhatIsNotOfferedIsNamedAndNothingTakesItsPlace) {
    const struct {
        NMWebServiceProvider provider;
        const char *path, *title;
    } cases[] = {{youtube, "/youtube/v3/liveBroadcasts", "News"},
                 {facebook, "/v8.0/me", "Theatre – News Feed"},
                 {boxCast, "/account/broadcasts", "Concert"},
                 {boxCast, "/broadcasts/b2", "Concert"},
                 {screen9, "/11/live/events", "Hall 6"}};
    for (const auto& [provider, path, title] : cases) {
        SCOPED_TRACE(path);
        const QScopedValueRollback pause(PlatformStreamingService::firstPause, Seconds(2));
        const auto stored = addOutputWithChoice(provider)->dictionaryRepresentation();
        for (int times = 0; times < 3; ++times) server(provider).answerNext(path, {503, "<html>"});
        UndoDisabled undoDisabled(show->undo);
        show->outputDestinationManager->restoreWithDictionaryRepresentations({stored});
        output = std::static_pointer_cast<Output>(show->outputDestinationManager->toArray()[0]);
        present(viewFor(output->streamSettings()), traitsOf(provider).word + "-missing");
        EXPECT_THAT(menu(), ::testing::HasSubstr(std::string("*") + title + " (not found)"));
        EXPECT_FALSE(output->isReadyToGoLive());
        EXPECT_THAT(output->settings->missing().text.toStdString(), ::testing::HasSubstr(title));
        PlatformStreamingService::firstPause = Seconds(0.1); // from the second look on
        EXPECT_TRUE(spinUntil([&] { return output->isReadyToGoLive(); }, 60000));
        EXPECT_EQ(as<PlatformStreamingService>(output)->chosenTitle(), title);
        pane.reset();
    }
}

TEST_F(Panes, NoEntryLeadsNowhere) {
    QVariantMap settings = server(screen9).settings(), hosts = settings["hosts"].toMap();
    hosts.remove("console"); // which signing in doesn't need
    settings["hosts"] = hosts;
    open(screen9);
    ASSERT_TRUE(writeFileAtomically(WebServices::shared().path(), *writeJson(QVariantMap{{"screen9", settings}})));
    WebServices::shared().load();
    present(viewFor(output->streamSettings()), "screen9-without-console");
    EXPECT_THAT(menu(), ::testing::Not(::testing::HasSubstr("Console")));
}

TEST_F(Panes, YouTubesDashboardIsThatOfTheChannel) {
    QStringList opened;
    setDesktopAnswerer([&](const QString&, const QStringList& what) { return opened += what, true; });
    open(youtube);
    choose("Create New Broadcast…");
    setDesktopAnswerer({});
    EXPECT_EQ(opened, QStringList(server(youtube).url("/channel/1001/livestreaming/manage")));
}

TEST_F(Panes, WeeklyBroadcastsAreToldApartByTheirStart) {
    youTube.setBroadcast({.id = "next", .title = "News", .scheduledStartTime = "2030-01-08T12:00:00Z"});
    open(youtube);
    EXPECT_THAT(menu(), ::testing::MatchesRegex(R"(\*Please select\|Morning\|News \(.*\)\|News \(.*\)\|\|Create.*)"));
    choose(shownDate(QDateTime({2030, 1, 8}, {12, 0}, Qt::UTC)));
    EXPECT_EQ(as<HYYouTubeStreamingService>(output)->selectedBroadcast->id, "next");
    EXPECT_EQ(as<HYYouTubeStreamingService>(output)->chosenTitle(), "News");
}

TEST_F(Panes, YouTubeTellsOfTheBroadcastAndItsEnd) {
    open(youtube);
    choose("News");
    EXPECT_EQ(find<QLabel>("madeForKids")->text(), "News is marked as \"not made for kids\"");
    find<QCheckBox>("preferredBroadcastEndEventWithShowEnd")->click();
    EXPECT_EQ(serviceOf(output)->dictionaryRepresentation()["endEventWithShowEnd"], false);
    find<QCheckBox>("receiveComments")->click();
    EXPECT_EQ(serviceOf(output)->dictionaryRepresentation()["receivingComments"], true);
    present(viewFor(output, "status"), "youtube-status");
    EXPECT_TRUE(find<QCheckBox>("preferredBroadcastEndEventWithShowEnd")->isEnabled()) << "also on air";
}

TEST_F(Panes, TheStatusHasFacebooksTimeLeft) {
    output = addOutput(facebook);
    as<HYFacebookStreamingService>(output)->streamTimeLeft = 3605;
    present(viewFor(output, "status"), "facebook-status");
    EXPECT_EQ(find<QLabel>("remainingTime")->text(), "1:00:05");
    as<HYFacebookStreamingService>(output)->streamTimeLeft = -1;
    EXPECT_EQ(find<QLabel>("remainingTime")->text(), "-");
}

TEST_F(Panes, SharingNeedsTheAgreementOnTheSheet) {
    setHasDisplay(true);
    signIn(nembaConnect);
    open(periscope);
    auto* box = find<QCheckBox>("submitPublicURL");
    box->click();
    EXPECT_FALSE(box->isChecked());
    QWidget* sheet = existingWindowWithTitle("Share Public URL");
    ASSERT_TRUE(sheet);
    auto* agree = sheet->findChild<QAbstractButton*>("agreeToTermsAndConditions:");
    EXPECT_FALSE(agree->isEnabled());
    sheet->findChild<QCheckBox*>()->click();
    agree->click();
    EXPECT_TRUE(serviceOf(output)->submitPublicURL() && box->isChecked());
    box->click();
    EXPECT_FALSE(serviceOf(output)->submitPublicURL());

    output->streamSettings()->naggUserAboutStreamSharing = true;
    present(viewFor(output->streamSettings()), "periscope");
    EXPECT_TRUE(spinUntil([&] { return alerts.size() == 1; }, 30000));
    EXPECT_FALSE(output->streamSettings()->naggUserAboutStreamSharing());
}

} // namespace
} // namespace vela::testing
