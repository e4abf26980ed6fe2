#pragma once

#include "app/core/document/HYDocument.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/undo/DocumentUndo.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestination.h"
#include "app/kinds/streaming/platforms/boxcast/HYBoxCastStreamingService.h"
#include "app/kinds/streaming/platforms/facebook/HYFacebookStreamingService.h"
#include "app/kinds/streaming/platforms/periscope/HYPeriscopeStreamingService.h"
#include "app/kinds/streaming/platforms/screen9/HYScreen9StreamingService.h"
#include "app/kinds/streaming/platforms/twitch/HYTwitchStreamingService.h"
#include "app/kinds/streaming/platforms/youtube/HYYouTubeStreamingService.h"
#include "libs/accounts/testproviders/AccountsTest.h"
#include "libs/mediawriters/testservers/Servers.h"
#include "libs/social/SocialNetworking.h"
#include "libs/social/testplatforms/LocalBoxCast.h"
#include "libs/social/testplatforms/LocalFacebook.h"
#include "libs/social/testplatforms/LocalPeriscope.h"
#include "libs/social/testplatforms/LocalScreen9.h"
#include "libs/social/testplatforms/LocalTwitch.h"
#include "libs/social/testplatforms/LocalYouTube.h"
#include "platform/ui/Alert.h"

#include <gmock/gmock.h>

namespace vela::testing {

// A small show, and six platforms that have something to stream to.
struct PlatformTest : AccountsTest {
    using Output = HYStreamWriterOutputDestination;

    // What a whole stream to a platform comes to.
    struct Row {
        NMWebServiceProvider provider;
        QString keyOwner;
        std::function<std::pair<int, int>()> createdAndEnded; // empty where the user does that
    };

    PlatformTest() {
        static std::once_flag once;
        std::call_once(once, setupSocialNetworkingFramework);
        Alert::setAnswerer([this](Alert& alert) {
            alerts.append(alert.messageText + '|' + alert.informativeText);
            return Alert::FirstButton;
        });
        show->undoManager()->setGroupsByEvent(false);
        show->showController->showSettings->width = 320;
        show->showController->showSettings->height = 180;

        youTube.setBroadcast(
            {.id = "early", .title = "Morning", .boundStreamID = "bound", .scheduledStartTime = "2029"});
        youTube.setBroadcast({.id = "news", .title = "News"});
        faceBook.addGroup("71", "Club", false);
        faceBook.setPage({.id = "81", .name = "Bakery"});
        faceBook.setPage({.id = "82", .name = "Theatre"});
        boxCaster.addChannel("c1", "Church");
        boxCaster.setBroadcast({"b1", "Service", "c1"});
        boxCaster.setBroadcast({"b2", "Concert", "other"});
        for (const QString id : {"5", "6"}) {
            screenNine.addChannel(id, "Hall " + id);
            screenNine.addEvent(id);
        }
    }
    ~PlatformTest() override {
        show->cleanup();
        settle();
        EXPECT_TRUE(HYOutputDispatcher::waitUntilAllWritersAreClosed(Seconds(30)));
        EXPECT_FALSE(alerts.join(' ').contains(LocalProvider::secretMark));
        Alert::setAnswerer({});
    }

    void ingestAt(const RtmpServer& nginx) {
        qputenv("SSL_CERT_FILE", nginx.certificate().toLocal8Bit());
        for (LocalPlatform* each :
             std::initializer_list<LocalPlatform*>{&youTube, &faceBook, &boxCaster, &screenNine, &peri, &twitcher})
            each->setIngestUrl(QStringLiteral("rtmps://localhost:%1/live").arg(nginx.securePort()));
    }

    static Ref<HYStreamingService> serviceOf(const Ref<Output>& output) {
        return output->streamSettings()->selectedStreamingService;
    }
    template <typename T> static Ref<T> as(const Ref<Output>& output) {
        return std::dynamic_pointer_cast<T>(serviceOf(output));
    }

    // Adds an output whose service is selected, and has loaded what it loads by itself.
    Ref<Output> addOutput(NMWebServiceProvider provider) {
        if (!manager.activeAccountsFor(provider)) signIn(provider);
        const auto output = std::static_pointer_cast<Output>(show->outputDestinationManager->addOutputDestination(
            *HYOutputDestinationTemplate::forClassName("HYStreamWriterOutputDestination")));
        output->streamSettings()->naggUserAboutStreamSharing = false;
        for (const auto& service : output->streamSettings()->streamingServices())
            if (service->account && service->account->serviceType() == provider)
                output->streamSettings()->selectedStreamingService = service;
        settleServices();
        return output;
    }

    // The last of what each platform offers, so that a service that takes the first is found out.
    Ref<Output> addOutputWithChoice(NMWebServiceProvider provider) {
        const auto output = addOutput(provider);
        if (const auto service = as<HYYouTubeStreamingService>(output))
            service->selectedBroadcast = service->broadcasts().value(1);
        if (const auto service = as<HYFacebookStreamingService>(output))
            service->destination = service->streamDestinationGroups().last()->destinations.first();
        if (const auto service = as<HYBoxCastStreamingService>(output))
            service->reloadBroadcastData(
                [service](auto...) { service->selectedBroadcast = service->broadcasts().value(1); });
        if (const auto service = as<HYScreen9StreamingService>(output))
            service->reloadBroadcastData(
                [service](auto...) { service->selectedLiveChannel = service->liveChannels().value(1); });
        settleServices();
        EXPECT_TRUE(output->streamSettings()->ready());
        return output;
    }

    // An answer may lead to another request, one turn of the main queue later.
    void settleServices() {
        const auto isLoading = [this] {
            for (const auto& output : show->outputDestinationManager->toArray())
                if (const auto stream = std::dynamic_pointer_cast<Output>(output))
                    for (const auto& service : stream->streamSettings()->streamingServices())
                        if (service->loading()) return true;
            return false;
        };
        do settle();
        while (isLoading());
    }

    QList<Row> table() {
        const auto ofFacebook = [this] {
            return std::pair<int, int>(faceBook.liveVideos().size(), faceBook.liveVideos().value(0).ends);
        };
        const auto ofPeriscope = [this] {
            return std::pair<int, int>(peri.broadcasts().size(), peri.broadcasts().value(0).stops);
        };
        return {{youtube, "stream1"},
                {facebook, "9001", ofFacebook},
                {periscope, "broadcast1", ofPeriscope},
                {twitch, "1001"},
                {boxCast, "b2"},
                {screen9, "6"}};
    }

    static void expectPictureAndSound(const RtmpServer& nginx, const QString& keyOwner) {
        QProcess probe;
        probe.start("ffprobe", {"-v", "error", "-count_packets", "-show_entries", "stream=codec_name,nb_read_packets",
                                "-of", "csv=p=0", nginx.recording(LocalPlatform::keyOf(keyOwner))});
        probe.waitForFinished(60000);
        const std::string tracks = probe.readAllStandardOutput().toStdString();
        EXPECT_THAT(tracks, ::testing::ContainsRegex("h264,[0-9]{2}")) << qPrintable(keyOwner);
        EXPECT_THAT(tracks, ::testing::ContainsRegex("aac,[0-9]{2}")) << qPrintable(keyOwner);
    }

    LocalYouTube& youTube = addPlatform<LocalYouTube>(server(youtube));
    LocalFacebook& faceBook = addPlatform<LocalFacebook>(server(facebook));
    LocalBoxCast& boxCaster = addPlatform<LocalBoxCast>(server(boxCast));
    LocalScreen9& screenNine = addPlatform<LocalScreen9>(server(screen9));
    LocalPeriscope& peri = addPlatform<LocalPeriscope>(server(periscope));
    LocalTwitch& twitcher = addPlatform<LocalTwitch>(server(twitch));
    const Ref<HYDocument> show = make<HYDocument>();
    QStringList alerts;
};

} // namespace vela::testing
