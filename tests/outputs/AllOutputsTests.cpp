// Whatever an output does, it is started and stopped in the same way.
#include "Machine.h"
#include "OutputSteps.h"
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

#include <QDir>
#include <csignal>
#include <sys/resource.h>

namespace vela::testing {
namespace {

struct AllOutputs : DocumentTest {
    Machine machine;
    LocalCallService calls;
    RtmpServer server;
    Ref<HYDocument> show;

    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 30000); }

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
        return {{"HYFileWriterOutputDestination", {in("takes"), {}}}, // without its folder it begins in another one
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
            continue; // that needs a screen, and is tried beside the windows
        SCOPED_TRACE(kind->name.toStdString());
        const auto found = all.find(kind->representedType);
        const auto [good, bad] = found == all.end() ? Settings() : found->second;
        const auto output = add(*kind);
        NotificationCenter::shared().post( // for the uploader
            HYFileWriterOutputDestinationDidStopNotification, nullptr,
            {{HYFileWriterOutputDestinationDidStopNotificationURLKey,
              QUrl::fromLocalFile(folder.filePath("Last.mov"))}});
        takeThroughAllSteps(*output, good, bad);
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
