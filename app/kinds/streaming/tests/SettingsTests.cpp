#include "StreamTest.h"
#include "app/kinds/streaming/services/HYStreamFMLEParser.h"
#include "app/kinds/streaming/services/PublicURLSubmission.h"
#include "libs/accounts/protocols/AccountUses.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/data/tests/EarlierSeal.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/LocalServer.h"
#include "platform/ui/Alert.h"

#include <QApplication>
#include <QJsonDocument>
#include <QStringEncoder>
#include <QTemporaryFile>
#include <future>

namespace vela::testing {
namespace {

struct StreamSettings : StreamTest {
    // Closes the output and reads it again; answers what was saved.
    QString reopen() {
        const QVariantList saved = outputs->dictionaryRepresentations();
        open(saved);
        return QJsonDocument::fromVariant(saved).toJson();
    }
    void open(const QVariantList& saved) {
        UndoDisabled undoDisabled(show->undo);
        outputs->restoreWithDictionaryRepresentations(saved);
        output = std::static_pointer_cast<Output>(outputs->toArray()[0]);
    }
    // From a show that was saved with "key" and "password", which are locked until `earlier` has stored its key.
    Ref<HYStreamingService> restoreWithLockedSecrets(const QString& server, const EarlierSeal& earlier) {
        const auto service = settings()->selectedStreamingService();
        QVariantMap stored = service->dictionaryRepresentation();
        stored["sealedSecrets"] =
            earlier.seal({{"streamServicesStreamKey", "key"}, {"streamServicesPassword", "password"}}, server);
        stored["streamServiceSettingsTechnicalData"] = QVariantMap{{"server", server}};
        EXPECT_TRUE(earlier.hideKey());
        service->restoreWithDictionary(stored);
        return service;
    }
};

TEST(RTMPSettings, BuildsTheAddressToPublishTo) {
    const struct {
        const char *server, *key, *user, *password, *url;
    } cases[] = {{"rtmp://h/live", "abc", "", "", "rtmp://h:1935/live/abc"},
                 {" rtmp://h:7/live/\n", "\t s_%i\n", "", "", "rtmp://h:7/live/s_4500"},
                 {"rtmps://h/app?auth=1", "k", "", "", "rtmps://h:443/app/k?auth=1"},
                 {"h:80/live/k", "", "me", "p@:%41", "rtmp://me:p%40:%2541@h:80/live/k"},
                 {"rtmp://a:b@h/live", "ä b#c", "me", "pw", "rtmp://a:b@h:1935/live/%C3%A4%20b%23c"},
                 {"", "k", "", "", ""},
                 {"rtmp://[h/live", "k", "", "", ""}};
    for (const auto& each : cases) {
        const auto settings = make<HYStreamRTMPSettings>();
        settings->ingestServerUrlString = each.server;
        settings->streamKey = each.key;
        settings->username = each.user;
        settings->password = each.password;
        EXPECT_EQ(settings->createRTMPUrlWithVideoDataRateValue(4500).toEncoded().toStdString(), each.url);
    }
    EXPECT_EQ(HYStreamingService::ensureRTMPS("rtmp://h:1935/a?b=c"), "rtmps://h:443/a?b=c");
    EXPECT_EQ(HYStreamingService::ensureRTMPS("rtmps://h/a"), "rtmps://h/a");
}

TEST_F(StreamSettings, SecretsComeBackButCanNotBeReadInTheShow) {
    const struct {
        QString server, key, password, savedServer;
    } cases[] = {{"rtmp://h:19/live/a", "secret1", "secret2", "rtmp://h:19/live/a"},
                 {"rtmp://h/live/secret3?t=secret4", "", "", "rtmp://h/live"},
                 {"rtmp://me:secret@5@h/live", "secret6", "", "rtmp://me@h/live"},
                 {"h/live/secret7", "", "", "h/live"},
                 {"h/live/secret14", "secret14", "", "h/live"},
                 {"rtmp://h/live?user=me&password=secret8", "secret9", "", "rtmp://h/live"},
                 {"rtmp://me:secret/10@h/live", "secret11", "", "rtmp://me@h/live"},
                 {"rtmp://h:19/a@b", "secret12", "", "rtmp://h:19/a@b"},
                 {"rtmp://[::1]/a@b", "secret13", "", "rtmp://[::1]/a@b"},
                 {"rtmp://h/live/", "", "", "rtmp://h/live/"}};
    for (const auto& each : cases) {
        rtmp()->ingestServerUrlString = each.server;
        rtmp()->streamKey = each.key;
        rtmp()->password = each.password;
        const auto shared = QJsonDocument::fromVariant(settings()->privacySensitiveDictionaryRepresentation()).toJson();
        EXPECT_FALSE(shared.contains("secret")) << shared.constData();
        const QString saved = reopen();
        EXPECT_FALSE(saved.contains("secret")) << qPrintable(saved);
        EXPECT_TRUE(saved.contains('"' + each.savedServer + '"')) << qPrintable(saved);
        EXPECT_EQ(rtmp()->ingestServerUrlString(), each.server);
        EXPECT_EQ(rtmp()->streamKey(), each.key);
        EXPECT_EQ(rtmp()->password(), each.password);
        EXPECT_EQ(output->isReadyToGoLive(), !each.server.endsWith('/')) << "a key or a name is there";
    }
}

TEST_F(StreamSettings, EachSavedShowHasTheKeysThatItWasSavedWith) {
    rtmp()->ingestServerUrlString = "rtmp://h/live";
    rtmp()->streamKey = "of the event";
    rtmp()->password = "secret";
    const QVariantList event = outputs->dictionaryRepresentations();
    EXPECT_EQ(outputs->dictionaryRepresentations(), event);
    rtmp()->streamKey = "of the rehearsal";
    rtmp()->password = "";
    const QVariantList rehearsal = outputs->dictionaryRepresentations();
    rtmp()->streamKey = "never saved";
    for (const auto& [saved, key, password] : {std::tuple(event, "of the event", "secret"),
                                               {rehearsal, "of the rehearsal", ""},
                                               {event, "of the event", "secret"}}) {
        open(saved);
        EXPECT_EQ(rtmp()->streamKey(), key);
        EXPECT_EQ(rtmp()->password(), password);
    }
}

TEST_F(StreamSettings, TheKeyGoesToNoServerThatSomebodyElseWroteIntoTheShow) {
    rtmp()->ingestServerUrlString = "rtmp://h/live";
    rtmp()->streamKey = "secret";
    const QByteArray saved = *writeJson(outputs->dictionaryRepresentations());
    open(readJson(QByteArray(saved).replace("rtmp://h/live", "rtmp://other/live"))->toList());
    EXPECT_EQ(rtmp()->ingestServerUrlString(), "rtmp://other/live");
    EXPECT_EQ(rtmp()->streamKey(), "");
    open(readJson(saved)->toList());
    EXPECT_EQ(rtmp()->streamKey(), "secret");
}

TEST_F(StreamSettings, AStreamWithoutANameIsNotReady) {
    struct {
        QString server, key, missing;
    } cases[] = {{"", "key", "Enter the server's address"},
                 {"rtmp://h/live", "", "Enter the stream key"},
                 {"rtmp://h/live", "key", ""},
                 {"rtmp://h/live/room", "", ""}};
    for (const auto& each : cases) {
        rtmp()->ingestServerUrlString = each.server;
        rtmp()->streamKey = each.key;
        EXPECT_EQ(settings()->missing().text, each.missing);
        EXPECT_EQ(settings()->ready(), each.missing.isEmpty()) << each.server.toStdString();
    }
}

TEST_F(StreamSettings, LockedSecretsAreNamedKeptAndTakenUpOnceTheyAreOpen) {
    const EarlierSeal earlier;
    const auto service = restoreWithLockedSecrets("rtmp://h/live/room", earlier);
    EXPECT_TRUE(service->missingSecrets());
    EXPECT_FALSE(service->readyForStreaming());
    EXPECT_EQ(settings()->missing().text, "The stream key is locked in the desktop's key ring");

    // Saved, opened again, and given another key meanwhile.
    const QVariantMap again = service->dictionaryRepresentation();
    EXPECT_EQ(again["streamServiceSettingsTechnicalData"].toMap()["server"], "rtmp://h/live/room");
    service->restoreWithDictionary(again);
    EXPECT_TRUE(service->missingSecrets());
    rtmp()->streamKey = "typed";
    EXPECT_TRUE(service->readyForStreaming());
    EXPECT_EQ(settings()->missing().text, "") << "most servers want no password";
    rtmp()->username = "me";
    EXPECT_EQ(settings()->missing().text, "The password is locked in the desktop's key ring");
    service->restoreWithDictionary(service->dictionaryRepresentation());
    EXPECT_EQ(rtmp()->streamKey(), "typed");

    ASSERT_TRUE(earlier.storeKey());
    NotificationCenter::shared().post(SecretsDidOpenNotification);
    EXPECT_TRUE(spinUntil([&] { return rtmp()->password() == "password"; }, 30000));
    EXPECT_EQ(rtmp()->streamKey(), "typed");
    EXPECT_EQ(rtmp()->ingestServerUrlString(), "rtmp://h/live/room");
    EXPECT_FALSE(service->missingSecrets());
}

TEST_F(StreamSettings, AServerFromAProfileNeverGetsWhatWasLocked) {
    const EarlierSeal earlier;
    const auto service = restoreWithLockedSecrets("rtmp://h/live", earlier);
    ASSERT_TRUE(service->missingSecrets());

    const auto undo = show->undoManager();
    undo->removeAllActions();
    HYStreamFMLEParseResult profile;
    profile.server = "rtmp://other/live";
    profile.applyTo(*service);
    EXPECT_FALSE(service->missingSecrets());
    while (undo->canUndo()) undo->undo();
    EXPECT_EQ(rtmp()->ingestServerUrlString(), "rtmp://h/live");
    EXPECT_TRUE(service->missingSecrets()) << "what is locked belongs to this server again";
    while (undo->canRedo()) undo->redo();
    EXPECT_FALSE(service->missingSecrets());
    ASSERT_TRUE(earlier.storeKey());
    service->restoreWithDictionary(service->dictionaryRepresentation());
    EXPECT_EQ(rtmp()->ingestServerUrlString(), "rtmp://other/live");
    EXPECT_EQ(rtmp()->streamKey(), "");
    EXPECT_EQ(rtmp()->password(), "");
}

// The show is saved and opened again before the key ring is, and once more afterwards.
TEST_F(StreamSettings, AServerThatIsTypedWhileTheKeyIsLockedGetsIt) {
    const QString technicalData = "streamServiceSettingsTechnicalData";
    for (const auto& [stored, typed] : {std::pair<QString, QString>{"rtmp://h/live", "rtmp://other/live"},
                                        {"rtmp://h/live/room", "rtmp://other/live/room"},
                                        {"rtmp://h/live/room", "rtmp://h/live/room"},
                                        {"rtmp://h/live", "rtmp://me:secret@other/live/room?a=b"}}) {
        const EarlierSeal earlier;
        const auto service = restoreWithLockedSecrets(stored, earlier);
        rtmp()->ingestServerUrlString = "rtmp://first/try";
        service->restoreWithDictionary(service->dictionaryRepresentation());
        rtmp()->ingestServerUrlString = typed;
        EXPECT_TRUE(service->missingSecrets());
        EXPECT_FALSE(service->readyForStreaming());
        const QVariantMap saved = service->dictionaryRepresentation();
        EXPECT_FALSE(writeJson(saved)->contains("secret@"));
        service->restoreWithDictionary(saved);
        EXPECT_EQ(rtmp()->ingestServerUrlString(), typed);

        ASSERT_TRUE(earlier.storeKey());
        for (const bool isWhileOpen : {true, false}) {
            if (isWhileOpen)
                NotificationCenter::shared().post(SecretsDidOpenNotification);
            else
                service->restoreWithDictionary(saved);
            EXPECT_TRUE(spinUntil([&] { return rtmp()->streamKey() == "key"; }, 30000)) << qPrintable(typed);
            EXPECT_EQ(rtmp()->password(), "password");
            EXPECT_EQ(rtmp()->ingestServerUrlString(), typed);
            EXPECT_TRUE(service->readyForStreaming());
        }
        QVariantMap elsewhere = saved;
        elsewhere[technicalData] = QVariantMap{{"server", "rtmp://somebody/else"}};
        service->restoreWithDictionary(elsewhere);
        EXPECT_EQ(rtmp()->streamKey(), "");
    }
}

TEST_F(StreamSettings, TheKeyInAnOlderShowIsSealed) {
    const QString custom = "com.nemba.velaCast.streaming.rtmp";
    const QVariantMap values{
        {"server", "rtmp://h/live"}, {"streamKey", "secret"}, {"username", 5}, {"videoDataRate", 9}};
    settings()->restoreWithDictionary(
        {{"serviceContainingAccountData", custom},
         {"startStreamOnShowStart", true},
         {"serviceSettingsContainingAccountData", QVariantMap{{custom, QVariantMap{{"settings", values}}}}}});
    EXPECT_FALSE(reopen().contains("secret"));
    EXPECT_EQ(rtmp()->streamKey(), "secret");
    EXPECT_EQ(rtmp()->username(), "");
    EXPECT_TRUE(output->shouldStartOnBatchStart());
    EXPECT_EQ(output->summaryText(), "Custom RTMP Server, H.264 320 x 180 @ ~9 kBit/s, AAC @ 64 kBit/s ");
}

TEST_F(StreamSettings, ADuplicateHasTheKeyOfItsOriginalButCannotChangeIt) {
    rtmp()->ingestServerUrlString = "rtmp://h/live";
    rtmp()->streamKey = "first";
    const auto copy = std::static_pointer_cast<Output>(outputs->duplicateOutputDestination(output));
    EXPECT_EQ(copy->settings->apiRepresentation()["streamingkey"], "XXXXX");
    copy->settings->updateWithApiRepresentation({{"streamingkey", "second"}});
    reopen();
    EXPECT_EQ(rtmp()->streamKey(), "first");
}

// Whoever has a show of the user's has his sealed key, too.
TEST_F(StreamSettings, AStreamFromAStrangerIsHeldBackAlsoOnAServerThatTheUserKnows) {
    rtmp()->ingestServerUrlString = "rtmp://h/live";
    rtmp()->streamKey = "mine";
    const auto service = settings()->selectedStreamingService();
    const QVariantMap own = service->dictionaryRepresentation();
    (void)outputs->dictionaryRepresentations(); // as the show is saved
    const struct {
        const char *server, *key, *host;
        bool isOwn = false;
    } cases[] = {{"rtmp://h/live", "", "h", true},
                 {"rtmp://h/live", "strangers", "h"},
                 {"rtmp://h/live/strangers", "", "h"},
                 // No key names the host, whatever the data rate makes of it.
                 {"rtmp://", "evil.example/live/x", ""},
                 {"rtmp://", "%%i.evil.example/live/x", ""},
                 {"rtmp:", "/evil.example/live/x", ""},
                 {"rtmp:", "/%%i.evil.example/live/x", ""}};
    for (const auto& [server, key, host, isOwn] : cases) {
        QVariantMap stored = own;
        stored["streamServiceSettingsTechnicalData"] = QVariantMap{{"server", server}, {"streamKey", key}};
        const UndoDisabled isRead(show->undo);
        service->restoreWithDictionary(stored);
        output->cameWithShow();
        EXPECT_EQ(rtmp()->createRTMPUrlWithVideoDataRateValue(3000).host().toStdString(), host) << server << ' ' << key;
        for (int i = 0; i < 2; ++i) {
            const auto held = output->heldBack();
            EXPECT_EQ(held.has_value(), !isOwn) << server << ' ' << key;
            if (held) {
                EXPECT_TRUE(held->target.startsWith(host)) << qPrintable(held->target);
            }
            (void)outputs->dictionaryRepresentations(); // which allows nothing
        }
    }
}

// Its key stands there in the open, and is sealed anew each time that it is opened.
TEST_F(StreamSettings, AStreamOfAnOlderShowIsAskedAboutOnce) {
    const auto openOlder = [&, uuid = QUuid::createUuid().toString()](const QString& key) {
        const QString custom = "com.nemba.velaCast.streaming.rtmp";
        const QVariantMap values{{"settings", QVariantMap{{"server", "rtmp://h/live"}, {"streamKey", key}}}};
        open({QVariantMap{
            {"type", "HYStreamWriterOutputDestination"},
            {"uuid", uuid},
            {"streamSettings", QVariantMap{{"serviceContainingAccountData", custom},
                                           {"serviceSettingsContainingAccountData", QVariantMap{{custom, values}}}}}}});
    };
    for (int i = 0; i < 2; ++i) {
        openOlder("old");
        EXPECT_TRUE(output->heldBack());
    }
    Reach::allow(Reach::heldBackIn(*show));
    EXPECT_FALSE(output->heldBack());
    openOlder("old");
    EXPECT_FALSE(output->heldBack());
    reopen();
    EXPECT_FALSE(output->heldBack()) << "it was saved here";
    openOlder("another");
    EXPECT_TRUE(output->heldBack());
}

TEST_F(StreamSettings, AStrangersServerIsHeldBackAlsoWhenItIsChosenLater) {
    rtmp()->ingestServerUrlString = "rtmp://h/live";
    rtmp()->streamKey = "mine";
    selectPlatform();
    const QByteArray saved = *writeJson(outputs->dictionaryRepresentations());
    for (const char* server : {"rtmp://h/live", "rtmp://strangers/live"}) {
        open(readJson(QByteArray(saved).replace("rtmp://h/live", server))->toList());
        EXPECT_FALSE(output->heldBack()) << "the account is the user's";
        settings()->selectedStreamingService = settings()->streamingServices.at(0);
        (void)outputs->dictionaryRepresentations(); // as when the show is looked at for changes
        EXPECT_EQ(output->heldBack().has_value(), server != QString("rtmp://h/live"));
    }
}

TEST_F(StreamSettings, WhoHasSignedInAnewIsNotAskedAboutShowsFromBefore) {
    selectPlatform();
    const QVariantList saved = outputs->dictionaryRepresentations();
    accounts = {accountOf(SlowPlatform::provider, "ann", accounts.at(0)->identifier)};
    open(saved);
    EXPECT_TRUE(settings()->selectedStreamingService->account);
    EXPECT_FALSE(output->heldBack());
}

TEST_F(StreamSettings, AnAccountThatAShowKnowsByItsUsersNameAloneIsAskedAbout) {
    selectPlatform();
    reopen();
    EXPECT_FALSE(output->heldBack()) << "the show knows the account";
    const auto isAskedAbout = [&](const QByteArray& saved) {
        open(readJson(saved)->toList());
        EXPECT_TRUE(settings()->selectedStreamingService->account);
        return output->heldBack() == Reach{"Stream to your account", "Slow - ann"};
    };
    QByteArray saved = *writeJson(outputs->dictionaryRepresentations());
    saved.replace(accounts.at(0)->uuidString().toUtf8(), "");
    EXPECT_TRUE(isAskedAbout(saved));
    EXPECT_TRUE(isAskedAbout(*writeJson(outputs->dictionaryRepresentations()))) << "nor does saving allow it";
    Reach::allow(output->reaches());
    EXPECT_FALSE(isAskedAbout(saved));
}

TEST_F(StreamSettings, WhatIsAskedAboutStaysTheSameWhenTheKeyRingOpens) {
    const auto unlock = [this](const EarlierSeal& earlier) {
        ASSERT_TRUE(earlier.storeKey());
        NotificationCenter::shared().post(SecretsDidOpenNotification);
        ASSERT_TRUE(spinUntil([&] { return !settings()->selectedStreamingService->missingSecrets(); }, 30000));
    };
    for (const char* server : {"rtmp://h/live", "rtmp://h/live/room"}) {
        const EarlierSeal earlier;
        restoreWithLockedSecrets(server, earlier);
        const QList<Reach> locked = output->reaches();
        unlock(earlier);
        EXPECT_EQ(output->reaches(), locked) << "or the user is asked at each login";
    }

    // A stranger's own key beside a sealed text of the user's.
    const EarlierSeal earlier;
    const auto service = restoreWithLockedSecrets("rtmp://h/live", earlier);
    QVariantMap stored = service->dictionaryRepresentation();
    stored["streamServiceSettingsTechnicalData"] =
        QVariantMap{{"server", "rtmp://evil.example/live/x"}, {"streamKey", "x"}};
    {
        const UndoDisabled isRead(show->undo);
        service->restoreWithDictionary(stored);
        output->cameWithShow();
    }
    EXPECT_TRUE(output->heldBack());
    unlock(earlier);
    EXPECT_TRUE(output->heldBack());
}

TEST_F(StreamSettings, EditsAreUndoneAndTheReadinessFollows) {
    rtmp()->ingestServerUrlString = "rtmp://h/live";
    rtmp()->streamKey = "key";
    EXPECT_EQ(output->liveState(), HYLiveState::Preview);
    settings()->shouldSelectedStreamingServiceAutomaticallyReconnect = false;
    rtmp()->password = "password";
    rtmp()->leaveUndoToOwner({"username"});
    rtmp()->username = "nor is this";
    show->undoManager()->undo();
    EXPECT_EQ(rtmp()->password(), "");
    for (int i = 0; i < 3; ++i) show->undoManager()->undo();
    EXPECT_TRUE(settings()->shouldSelectedStreamingServiceAutomaticallyReconnect());
    EXPECT_EQ(output->liveState(), HYLiveState::Off);
    reopen();
    EXPECT_EQ(rtmp()->streamKey(), "");
}

TEST_F(StreamSettings, RemoteControlSeesMasksAndMayWriteThemBack) {
    settings()->updateWithApiRepresentation(
        {{"rtmpurl", "h/live"}, {"streamingkey", "123456789abc"}, {"publicurl", 1}});
    const QVariantMap shown = settings()->apiRepresentation();
    EXPECT_EQ(shown, (QVariantMap{{"rtmpurl", "XXXXXX"}, {"streamingkey", "XXXXXXXX9abc"}, {"publicurl", ""}}));
    settings()->updateWithApiRepresentation(shown);
    EXPECT_EQ(rtmp()->createRTMPUrlWithVideoDataRateValue(1), QUrl("rtmp://h:1935/live/123456789abc"));
    settings()->updateWithApiRepresentation({{"rtmpurl", "rtmp://h/live/key7"}, {"streamingkey", ""}});
    EXPECT_EQ(settings()->apiRepresentation()["rtmpurl"], "XXXXXXXXXlive");
}

TEST_F(StreamSettings, ServicesFollowTheAccounts) {
    EXPECT_EQ(services.unAvailableStreamingServiceTypes().size(), 1);
    rtmp()->ingestServerUrlString = "rtmp://h/live";
    rtmp()->password = "secret";
    const auto ann = selectPlatform();
    EXPECT_EQ(ann->streamingServiceAccountName(), "Slow - ann");
    EXPECT_TRUE(services.unAvailableStreamingServiceTypes().isEmpty());

    rtmp()->username = "of the selected one";
    accounts = {accountOf(NMWebServiceProvider::twitter, "other", "1"), ann->account,
                accountOf(SlowPlatform::provider, "ann", "B")};
    settings()->updateStreamingServices();
    ASSERT_EQ(settings()->streamingServices.size(), 3);
    EXPECT_EQ(settings()->streamingServices.at(1), ann);
    EXPECT_EQ(settings()->streamingServices.at(2)->streamRTMPSettings->context(), settings()->context());
    EXPECT_EQ(ann->streamingServiceAccountName(), "Slow - ann ( A-123456 )");
    reopen();
    EXPECT_EQ(rtmp()->username(), "of the selected one");
    const auto custom = settings()->streamingServices.at(0)->streamRTMPSettings();
    EXPECT_EQ(custom->ingestServerUrlString(), "rtmp://h/live"); // though another was in use
    EXPECT_EQ(custom->password(), "secret");

    accounts.clear();
    settings()->updateStreamingServices();
    EXPECT_FALSE(output->isReadyToGoLive());                               // though the custom server is
    accounts = {accountOf(SlowPlatform::provider, "ann", "A-1234567890")}; // as one does to sign in again
    settings()->updateStreamingServices();
    EXPECT_EQ(rtmp()->username(), "of the selected one");
}

TEST_F(StreamSettings, TheAccountsAreFollowedWithoutAPane) {
    selectPlatform();
    rtmp()->username = "of the first ann";
    const auto offers = [&](int services) {
        return spinUntil([&] { return settings()->streamingServices.size() == services; }, 30000);
    };
    accounts.append(accountOf(SlowPlatform::provider, "ann", "B"));
    ASSERT_TRUE(offers(3));
    accounts.removeAt(1);
    ASSERT_TRUE(offers(2));
    EXPECT_EQ(rtmp()->username(), "of the first ann");

    const auto again = accountOf(SlowPlatform::provider, "ann", "A-1234567890"); // as one does to sign in again
    accounts = {again};
    EXPECT_TRUE(spinUntil([&] { return settings()->selectedStreamingService->account == again; }, 30000));
    EXPECT_EQ(rtmp()->username(), "of the first ann");
    EXPECT_FALSE(output->heldBack()) << "no show has brought it along";
}

TEST_F(StreamSettings, AShowThatIsSavedWithoutItsAccountKeepsWhatWasSetForIt) {
    for (const bool isAddedWhileOpen : {true, false}) {
        const auto ann = selectPlatform()->account;
        rtmp()->username = "for ann";
        const auto isTakenUp = [&] {
            accounts = {ann};
            if (isAddedWhileOpen)
                settings()->updateStreamingServices();
            else
                reopen();
            const auto service = settings()->streamingServices().at(1);
            EXPECT_EQ(service->streamRTMPSettings->username(), "for ann");
            return settings()->selectedStreamingService() == service;
        };
        accounts.clear();
        for (int times = 0; times < 2; ++times) reopen();
        EXPECT_FALSE(settings()->selectedStreamingService());
        EXPECT_TRUE(isTakenUp());

        accounts.clear();
        reopen();
        settings()->selectedStreamingService = settings()->streamingServices.at(0); // the user's choice meanwhile
        rtmp()->ingestServerUrlString = "rtmp://h/live";
        rtmp()->streamKey = "key";
        reopen();
        EXPECT_FALSE(isTakenUp());
        EXPECT_EQ(rtmp()->streamKey(), "key");
    }
}

TEST_F(StreamSettings, AUserWhoTakesAnotherNameIsStillTheChosenOne) {
    const auto ann = selectPlatform()->account;
    rtmp()->username = "for ann";
    const QVariantMap saved = settings()->dictionaryRepresentation();
    accounts.append(accountOf(SlowPlatform::provider, "somebody else", "B"));
    ann->userName = "Ann Married";
    settings()->updateStreamingServices();
    settings()->restoreWithDictionary(saved);
    ASSERT_TRUE(settings()->selectedStreamingService());
    EXPECT_EQ(settings()->selectedStreamingService->account, ann);
    EXPECT_EQ(rtmp()->username(), "for ann");
    EXPECT_EQ(settings()->dictionaryRepresentation()["editedStreamingServices"].toMap().size(), 2);
}

TEST_F(StreamSettings, AnAccountThatWasNeverUsedStaysOutOfAShowThatGetsAnotherFormat) {
    show->activate();
    accounts = {accountOf(SlowPlatform::provider, "ann", "A")};
    settings()->updateStreamingServices();
    const auto unused = settings()->streamingServices.at(1);
    const auto video = unused->streamAdvancedSettings->videoDataSettings();
    const int before = video->videoDataRate;
    show->showController->showSettings->width = 1280;
    ASSERT_TRUE(spinUntil([&] { return video->videoDataRate() > before; }, 10000));
    const auto isStored = [&] {
        return settings()->dictionaryRepresentation()["editedStreamingServices"].toMap().size() == 2;
    };
    EXPECT_FALSE(isStored());
    video->videoDataRate = 4000; // by hand
    EXPECT_TRUE(isStored());
}

TEST_F(StreamSettings, OfTwoUsersOfOneNameTheChosenOneComesBack) {
    const auto old = accountOf(SlowPlatform::provider, "St. Martin", "UC1"),
               present = accountOf(SlowPlatform::provider, "St. Martin", "UC2"),
               signedInAgain = accountOf(SlowPlatform::provider, "St. Martin", "UC2");
    accounts = {old, present};
    settings()->updateStreamingServices();
    settings()->selectedStreamingService = settings()->streamingServices.at(1);
    rtmp()->username = "for the old one";
    settings()->selectedStreamingService = settings()->streamingServices.at(2);
    rtmp()->username = "for the present one";
    const QVariantMap stored = settings()->dictionaryRepresentation();
    for (const auto& [there, found] : {std::pair(QList{old, present}, present),
                                       {QList{present, old}, present},
                                       {QList{old}, Ref<NMAccount>()},
                                       {QList{old, signedInAgain}, signedInAgain}}) {
        accounts = there;
        open(outputs->dictionaryRepresentations());
        settings()->restoreWithDictionary(stored);
        const auto chosen = settings()->selectedStreamingService();
        EXPECT_EQ(chosen ? chosen->account : nullptr, found);
        if (chosen) {
            EXPECT_EQ(rtmp()->username(), "for the present one");
        } else {
            EXPECT_EQ(settings()->dictionaryRepresentation(), stored) << "not found, but kept";
        }
    }
}

TEST_F(StreamSettings, WhatIsCopiedWithoutItsAccountHasAKeyOfItsOwnToo) {
    const auto ann = selectPlatform()->account;
    rtmp()->streamKey = "first";
    accounts.clear();
    reopen();
    const auto copy = std::static_pointer_cast<Output>(outputs->duplicateOutputDestination(output));
    accounts = {ann};
    const auto keyOf = [](const Output& one) {
        one.streamSettings()->updateStreamingServices();
        return one.streamSettings()->selectedStreamingService->streamRTMPSettings();
    };
    EXPECT_EQ(keyOf(*copy)->streamKey(), "first");
    keyOf(*copy)->streamKey = "second";
    reopen();
    EXPECT_EQ(rtmp()->streamKey(), "first");
}

TEST_F(StreamSettings, AFailureOfSeveralOutputsHasOneWindow) {
    setHasDisplay(true);
    int windows = 0;
    Alert::setAnswerer([&](Alert&) { return ++windows, std::optional<int>(); });
    for (int output = 0; output < 3; ++output) HYStreamingService::showAlertWith("Offline");
    EXPECT_FALSE(spinUntil([&] { return windows > 1; }, 300));
    EXPECT_EQ(windows, 1);
    const auto closeAll = [] {
        for (QWidget* window : QApplication::topLevelWidgets())
            if (window->objectName() == "alert") window->close();
    };
    closeAll();
    HYStreamingService::showAlertWith("Offline");
    EXPECT_TRUE(spinUntil([&] { return windows == 2; }, 30000));
    closeAll();
    Alert::setAnswerer({});
    setHasDisplay(false);
}

TEST_F(StreamSettings, ThePublicAddressIsSubmittedOnceAndOnlyWithConsent) {
    LocalServer maker([](const auto&, auto& client) { client.answer(200); });
    NMOnlineDefaults::sharedOnlineDefaults().setLocaleDefaults({QVariantMap{
        {NMLocaleNameKey, NMOnlineDefaults::currentUserLocale()}, {NMFeedbackAssistantFormURL, maker.url("/form")}}});
    const auto service = settings()->selectedStreamingService();
    const auto submits = [&] { return submitPublicStreamingURLNow(*service), service->publicURLHasBeenSubmitted(); };
    accounts = {accountOf(NMWebServiceProvider::nembaConnect, "ann", "7")};
    accounts.at(0)->email = "a&b";
    rtmp()->broadcastServerUrlString = "watch";
    EXPECT_FALSE(submits());
    service->submitPublicURL = true;
    EXPECT_TRUE(submits());
    ASSERT_TRUE(spinUntil([&] { return !maker.requests().isEmpty(); }, 30000));
    EXPECT_THAT(QByteArray::fromPercentEncoding(maker.requests()[0].body).toStdString(),
                "feedbacktype=com.nemba.feedback.publicURLsubmission&answer2=7&answer3=ann&answer4=a&b&answer5=watch&"
                "answer6=N/A");
    EXPECT_EQ(maker.requests()[0].body.count('&'), 5);

    // A platform names another one for each stream.
    show->activate();
    const auto platform = selectPlatform();
    accounts.append(accountOf(NMWebServiceProvider::nembaConnect, "ann", "7"));
    platform->submitPublicURL = true;
    platform->streamRTMPSettings->broadcastServerUrlString = "before";
    const auto uses = [&] { // as who removes the account is told
        return NotificationCenter::shared().post(AccountUsesNotification, platform->account.get()).userInfo.keys();
    };
    EXPECT_EQ(uses(), QStringList());
    output->start();
    EXPECT_EQ(uses(), QStringList{output->title()});
    platform->streamRTMPSettings->broadcastServerUrlString = "now";
    ASSERT_TRUE(platform->prepared);
    platform->prepared({});
    ASSERT_TRUE(spinUntil([&] { return maker.requests().size() == 2; }, 30000));
    EXPECT_TRUE(maker.requests()[1].body.contains("answer5=now"));
    output->stop();
}

Result<HYStreamFMLEParseResult> parseProfile(const std::optional<QByteArray>& contents) {
    QTemporaryFile file;
    if (contents && file.open()) file.write(*contents);
    file.close();
    const auto result = std::make_shared<std::promise<Result<HYStreamFMLEParseResult>>>();
    auto parsed = result->get_future();
    HYStreamFMLEParser(QUrl::fromLocalFile(contents ? file.fileName() : "/nowhere.xml"))
        .parseWithCompletionHandler([result](const auto& outcome) { result->set_value(outcome); });
    return parsed.get();
}

TEST_F(StreamSettings, AProfileFillsInTheCustomServer) {
    const QByteArray profile = "<flashmedialiveencoder_profile><encode><video><datarate>800;300;</datarate>"
                               "<outputsize>160x90;80x44;</outputsize><advanced><keyframe_frequency>4 Seconds"
                               "</keyframe_frequency></advanced></video><audio><datarate>-5</datarate></audio></encode>"
                               "<output><rtmp><url>rtmp://h/<!-- -->live</url><stream>a&amp;b</stream></rtmp></output>"
                               "</flashmedialiveencoder_profile>";
    rtmp()->password = "of another server";
    rtmp()->broadcastServerUrlString = "http://another.server";
    const auto parsed = parseProfile(profile);
    ASSERT_TRUE(parsed);
    parsed->applyTo(*settings()->selectedStreamingService());
    EXPECT_EQ(rtmp()->createRTMPUrlWithVideoDataRateValue(1), QUrl("rtmp://h:1935/live/a&b"));
    EXPECT_EQ(output->summaryText(), "Custom RTMP Server, H.264 160 x 90 @ ~800 kBit/s, AAC @ 160 kBit/s ");
    EXPECT_EQ(parsed->videoKeyFrameInterval, 4);
    EXPECT_EQ(rtmp()->broadcastServerUrlString(), "");

    parseProfile("<flashmedialiveencoder_profile/>")->applyTo(*settings()->selectedStreamingService());
    EXPECT_EQ(rtmp()->ingestServerUrlString(), "rtmp://h/live");
    EXPECT_FALSE(parseProfile(QByteArray(profile).replace("_profile", "_other")));
    QStringEncoder utf16(QStringConverter::Utf16, QStringConverter::Flag::WriteBom);
    const QByteArray claim = R"(<?xml version="1.0" encoding="UTF-16"?>)" + profile;
    for (const QByteArray& each : {claim, QByteArray(utf16(QString(claim)))})
        EXPECT_EQ(parseProfile(each).valueOr({}).server, "rtmp://h/live");
    EXPECT_FALSE(parseProfile(profile.chopped(9)));
    EXPECT_FALSE(parseProfile(std::nullopt));
}

} // namespace
} // namespace vela::testing
