// Whatever an output does, it is started and stopped in the same way.
#include "Machine.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/core/outputs/dispatch/HYOutputDispatcher.h"
#include "app/core/show/RecordingNotification.h"
#include "app/kinds/calls/CallServiceLogin.h"
#include "app/kinds/writers/playout/HYPlayoutSettings.h"
#include "app/kinds/writers/recording/HYRecordSettings.h"
#include "app/kinds/writers/recording/HYRecordingManager.h"
#include "libs/callroom/RTSRemoteCommunicator.h"
#include "libs/callroom/callservice/tests/LocalCallService.h"
#include "libs/mediawriters/testservers/Servers.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"

#include <QDir>
#include <csignal>
#include <sys/resource.h>

namespace vela::testing {
namespace {

constexpr int alreadyActive = -2;

struct AllOutputs : DocumentTest {
    Machine machine;
    LocalCallService calls;
    RtmpServer server;
    Ref<HYDocument> show;
    std::vector<int> starts, stops; // the codes of all answers
    const Token tokens[2] = {codes(HYOutputDestinationDidStartNotification, starts),
                             codes(HYOutputDestinationDidStopNotification, stops)};

    static Token codes(const QString& name, std::vector<int>& into) {
        return NotificationCenter::shared().observe(
            name, [&into](Notification& told) { into.push_back(int(told.userInfo["error"].value<Error>().code())); });
    }
    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 30000); }
    bool isAnswered(size_t count) {
        return eventually([&] { return starts.size() == count; });
    }

    void SetUp() override {
        DocumentTest::SetUp();
        UserDefaults::standard().setValue(CallServiceURLKey, calls.address);
        machine.plugSound("Desk", 2, 2);
        machine.cards->plugIn("Studio", 0, 5);
        machine.launch();
        show = newsShow();
        for (const char* name : {"takes", "archive"}) ASSERT_TRUE(QDir(folder.path()).mkdir(name));
        ASSERT_TRUE(writeFileAtomically(folder.filePath("Last.mov"), QByteArray(1000, 'x')));
    }
    void TearDown() override {
        DocumentTest::TearDown();
        EXPECT_TRUE(HYOutputDispatcher::waitUntilAllWritersAreClosed(Seconds(60)));
        RTSRemoteCommunicator::cleanupSSL();
    }

    // What remote control sets for an output that works, and for one whose start fails.
    struct Settings {
        QVariantMap good, bad;
    };
    std::map<QString, Settings> settings() const {
        const auto in = [this](const char* name, QVariantMap more = {}) {
            more["location"] = folder.filePath(name);
            return more;
        };
        const auto upload = [this](const char* name) {
            return QVariantMap{{"uploadService", "com.nemba.fileuploaderservice.localfolder"},
                               {"serviceSettings", QVariantMap{{"folderPath", folder.filePath(name)}}}};
        };
        const auto address = [](int port) {
            return QVariantMap{{"rtmpurl", QStringLiteral("rtmp://127.0.0.1:%1/live").arg(port)},
                               {"streamingkey", "key"}};
        };
        return {{"HYFileWriterOutputDestination", {in("takes"), in("missing")}},
                {"HYImageWriterOutputDestination", {in("takes", {{"mode", 1}, {"interval", 1}}), in("missing")}},
                {"HYFileUploaderOutputDestination", {upload("archive"), upload("missing")}},
                {"HYStreamWriterOutputDestination", {address(server.port()), address(1)}},
                {"HYAudioOutputDestination", {{{"device", "Desk"}}, {}}}};
    }
    Ref<HYOutputDestination> add(const HYOutputDestinationTemplate& kind) const {
        const auto output = show->outputDestinationManager->addOutputDestination(kind);
        if (const auto card = std::dynamic_pointer_cast<HYPlayoutSettings>(output->settings())) {
            card->device = DeckLinkDeviceBrowser::sharedRecordBrowser().connectedDevices().value(0);
            card->videoFormatDescription = card->deckLinkDevice()->card.playbackVideoFormatDescriptions.value(0);
        }
        return output;
    }
};

TEST_F(AllOutputs, AnswerEachStartAndEachStopWhateverComesBetween) {
    const auto all = settings();
    for (const auto* kind : HYOutputDestinationTemplate::all()) {
        if (kind->name.isEmpty() || kind->outputType == HYShowStateProvider::Fullscreen)
            continue; // that needs a screen
        SCOPED_TRACE(kind->name.toStdString());
        const auto found = all.find(kind->representedType);
        const auto [good, bad] = found == all.end() ? Settings() : found->second;
        const auto output = add(*kind);
        const auto set = [&, &own = *output->settings()](const QVariantMap& values) {
            own.updateWithApiRepresentation(values);
            endTurn();
        };
        set(good);
        ASSERT_TRUE(eventually([&] { return output->isReadyToGoLive(); }));
        NotificationCenter::shared().post( // for the uploader
            HYFileWriterOutputDestinationDidStopNotification, nullptr,
            {{HYFileWriterOutputDestinationDidStopNotificationURLKey,
              QUrl::fromLocalFile(folder.filePath("Last.mov"))}});

        // Started twice, and stopped before it has begun or right after.
        starts.clear(), stops.clear();
        output->start();
        output->start();
        output->stop();
        EXPECT_TRUE(isAnswered(2));
        EXPECT_TRUE(std::ranges::count(starts, alreadyActive) == 1);
        EXPECT_TRUE(eventually([&] { return !output->isActive() && stops.size() == 1; }));

        // Started again while it may still end.
        output->start();
        EXPECT_TRUE(isAnswered(3));
        EXPECT_EQ(starts.back(), 0);
        output->stop();
        output->start();
        EXPECT_TRUE(isAnswered(4));
        EXPECT_EQ(starts.back(), 0) << "it stays off";
        output->stop();
        ASSERT_TRUE(eventually([&] { return !output->isActive(); }));

        if (!bad.isEmpty()) {
            set(bad);
            output->start();
            EXPECT_TRUE(isAnswered(5));
            EXPECT_NE(starts.back(), 0);
            ASSERT_TRUE(eventually([&] { return !output->isActive(); }));
            const auto isTold = [&] { return output->troubles->gravest().weight == Trouble::Weight::Error; };
            EXPECT_TRUE(isTold());
            set(good);
            EXPECT_TRUE(eventually([&] { return !isTold(); })) << output->troubles->gravest().text.toStdString();
        }

        output->start();
        EXPECT_TRUE(eventually([&] { return starts.back() == 0; }));
        output->leaveShow(); // as when the program quits
        EXPECT_TRUE(eventually([&] { return !output->isActive(); }));
        starts.clear();
        output->start();
        endTurn();
        EXPECT_TRUE(starts.empty() && !output->isActive());
        show->outputDestinationManager->removeOutputDestination(output);
    }
}

// As to a stick that takes no file of more than 4 GB.
TEST_F(AllOutputs, ARecordingThatGoesOnInNewFilesIsOneInTheListAndForTheUploader) {
    auto& recent = HYRecordingManager::sharedManager();
    recent.removeAllEntries();
    const auto addOf = [this](const char* kind) {
        const auto output = add(*HYOutputDestinationTemplate::forClassName(kind));
        output->settings->updateWithApiRepresentation(settings().at(kind).good);
        return output;
    };
    const auto recorder = addOf("HYFileWriterOutputDestination"), uploader = addOf("HYFileUploaderOutputDestination");
    uploader->settings->updateWithApiRepresentation({{"serviceSettings", QVariantMap{{"copyFile", true}}}});
    std::static_pointer_cast<HYRecordSettings>(recorder->settings())
        ->streamAdvancedSettings->restoreWithDictionary({{"audioCodec", "Linear PCM"}}); // which fills a file soon
    const auto files = [this](const char* name) {
        return QDir(folder.filePath(name)).entryList(QDir::Files, QDir::Name);
    };
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{600'000, before.rlim_max};
    std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    recorder->start();
    const bool hasGoneOnTwice = spinUntil([&] { return files("takes").size() == 3; }, 120000);
    setrlimit(RLIMIT_FSIZE, &before);
    ASSERT_TRUE(hasGoneOnTwice);
    EXPECT_FALSE(recorder->troubles->callsForUser()) << "there is nothing to do";
    ASSERT_TRUE(eventually([&] {
        const auto run = std::static_pointer_cast<HYWriterOutputDestination>(recorder)->outputDispatcher();
        return run && run->frameCounter() > 10;
    }));
    recorder->stop();

    ASSERT_TRUE(eventually([&] {
        return recent.arrangedObjects.size() == 1 && recent.filesOf(recent.arrangedObjects.at(0)).size() == 3;
    }));
    EXPECT_EQ(make<HYRecordingManager>()->arrangedObjects(), recent.arrangedObjects()) << "also after a restart";
    ASSERT_TRUE(eventually([&] { // all files are closed
        return uploader->settings->valueForKey("lastRecordingURL").toUrl() == recent.arrangedObjects.at(0);
    }));
    uploader->start();
    ASSERT_TRUE(eventually([&] { return !uploader->isActive(); }));
    EXPECT_EQ(files("archive"), files("takes"));
    EXPECT_TRUE(uploader->troubles->isEmpty()) << uploader->troubles->gravest().text.toStdString();

    ASSERT_TRUE(QFile::remove(recent.filesOf(recent.arrangedObjects.at(0)).at(0).toLocalFile()));
    uploader->start();
    EXPECT_TRUE(eventually([&] { return uploader->troubles->gravest().text.contains("is not there any more"); }));
}

// What covered a screen when it was saved would cover one in each new show.
TEST_F(AllOutputs, AreOffInAShowFromATemplate) {
    const auto output = add(*HYOutputDestinationTemplate::forClassName("HYNDIWriterOutputDestination"));
    output->start();
    ASSERT_TRUE(eventually([&] { return output->isLive(); }));
    const QUrl model = QUrl::fromLocalFile(folder.filePath("Evening.hytemplate"));
    ASSERT_TRUE(storeTemplate(show, model, {}));
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    show->close();
    const auto isOn = [this](const Ref<HYDocument>& opened) {
        return spinUntil([&] { return opened->outputDestinationManager->toArray().last()->isActive(); }, 2000);
    };
    const auto fresh = await([&](auto done) { controller.newDocumentWithTemplateURL(model, {}, done); });
    EXPECT_FALSE(isOn(fresh));
    fresh->close();
    EXPECT_TRUE(isOn(open(path))) << "as it was when the show was saved";
}

} // namespace
} // namespace vela::testing
