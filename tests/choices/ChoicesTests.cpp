#include "Machine.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "app/core/audio/outputs/AudioOutput.h"
#include "app/core/document/ShowChanges.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/kinds/HYAudioOutputDestination.h"
#include "app/core/sources/AudibleSource.h"
#include "app/kinds/capture/desktop/HYScreenCaptureVideoSource.h"
#include "app/kinds/capture/desktop/HYWindowCaptureVideoSource.h"
#include "app/kinds/devices/decklink/HYDeviceDualVideoInputSource.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestinationSettings.h"
#include "app/kinds/streaming/platforms/youtube/HYYouTubeStreamingService.h"
#include "app/kinds/writers/playout/HYPlayoutSettings.h"

namespace vela::testing {
namespace {

constexpr uint32_t HEVC = fourCharCode("hvc1");

// "Evening.hyshow" was stored by the version of 28 December 2026. The show has chosen one thing of each kind.
class Choices : public DocumentTest {
protected:
    Machine machine;
    Ref<HYDocument> show;

    void SetUp() override {
        DocumentTest::SetUp();
        ASSERT_TRUE(copyItem(qEnvironmentVariable("VELA_SOURCE_DIR") + "/tests/choices/Evening.hyshow", path));
        editStored([](QVariantMap& document) { // an NDI source has its computer's name, and comes from this one
            QVariantList sources = document["sources"].toList();
            QVariantMap feed = sources.last().toMap();
            for (const char* key : {"videoDevice", "audioDevice"}) {
                QVariantMap device = feed[key].toMap();
                device["uniqueID"] = device["name"] = NDIStandIn::sourceNameFor("Gallery");
                feed[key] = device;
            }
            sources.last() = feed;
            document["sources"] = sources;
        });
    }
    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 30000); }

    // All that the show has chosen.
    void plugInWhatWasChosen() {
        machine.plugCamera("1");
        machine.plugCamera("2");
        machine.plugSound("Desk", 4, 0);
        machine.plugSound("Hall", 0, 4);
        machine.plugScreen(9, "HDMI-1", {640, 0, 320, 240});
        machine.openWindow(41, "Talk");
        for (const auto& [name, number] : {std::pair("Key", 3), std::pair("Fill", 4), std::pair("Out", 5)})
            machine.cards->plugIn(name, number);
        machine.sendNDI("Gallery");
        machine.signIn("St. Martin", "UC2001");
    }
    // What could be taken for it.
    void plugInOthers() {
        for (const char* socket : {"6", "7"}) machine.plugCamera(socket);
        machine.plugSound("Headset", 1, 2);
        machine.plugScreen(7, "DP-1", {0, 0, 640, 480});
        machine.openWindow(52, "Mail");
        machine.cards->plugIn("Other", 8);
        machine.sendNDI("Foyer");
        machine.signIn("St. Martin", "UC1001");
    }

    // The sources and layers of this kind can't be made, as in a version that lacks them.
    void withoutKind(const QString& key, const QString& entry, const QString& from, const QString& to) {
        editStored([&](QVariantMap& document) {
            QVariantList list = document[key].toList();
            for (QVariant& each : list) {
                QVariantMap record = each.toMap();
                if (record[entry] == from) record[entry] = to;
                each = record;
            }
            document[key] = list;
        });
    }
    void setKindsArePresent(bool arePresent) {
        const std::tuple<const char*, const char*, const char*> kinds[] = {
            {"sources", "class", "HYTestVideoAudioSource"},
            {"layers", "layerTemplateIdentifier", "com.nemba.marbeck.layer.singlevideo"}};
        for (const auto& [list, key, name] : kinds) {
            const QString absent = QStringLiteral("later ") + name;
            withoutKind(list, key, arePresent ? absent : name, arePresent ? name : absent);
        }
    }

    template <typename T = HYSource> Ref<T> source(const QString& name) const {
        for (const auto& each : show->sourceRepository->sources())
            if (each->name() == name) return std::dynamic_pointer_cast<T>(each);
        return nullptr;
    }
    template <typename T = HYOutputDestinationSettings> Ref<T> settingsOf(const QString& title) const {
        return std::dynamic_pointer_cast<T>(output(title)->settings());
    }
    Ref<HYWriterOutputDestination> output(const QString& title) const {
        for (const auto& each : show->outputDestinationManager->toArray())
            if (each->title() == title) return std::dynamic_pointer_cast<HYWriterOutputDestination>(each);
        return nullptr;
    }
    static bool isThere(const Ref<HYDevice>& device, const QString& identifier) {
        return device && device->connected() && device->deviceIdentifier() == identifier;
    }
};

TEST_F(Choices, OutlastAnEveningWithoutWhatWasChosen) {
    const struct {
        const char* what;
        std::function<bool()> isBack;
    } choices[] = {
        {"camera", [&] { return isThere(source<HYDeviceVideoSource>("Left")->videoDevice, "webcam@1"); }},
        {"camera of the same model",
         [&] { return isThere(source<HYDeviceVideoSource>("Right")->videoDevice, "webcam@2"); }},
        {"microphone", [&] { return isThere(source<HYDeviceAudioSource>("Guest")->audioDevice, "Desk"); }},
        {"channels",
         [&] {
             return source<HYDeviceAudioSource>("Guest")->channelMap() == QList{3, 2};
         }},
        {"key", [&] { return isThere(source<HYDeviceDualVideoInputSource>("Keyed")->videoDevice, "3"); }},
        {"fill", [&] { return isThere(source<HYDeviceDualVideoInputSource>("Keyed")->secondVideoDevice, "4"); }},
        {"part of a screen",
         [&] { return source<HYScreenCaptureVideoSource>("Corner")->inputRect() == QRectF(10, 20, 100, 50); }},
        {"screen", [&] { return source<HYScreenCaptureVideoSource>("Projector")->displayName() == "HDMI-1"; }},
        {"window", [&] { return source<HYWindowCaptureVideoSource>("Slides")->windowInfo().title == "Talk"; }},
        {"picture of an output", [&] { return output("Apart")->videoProvider()->videoSource() == source("Bars"); }},
        {"sound of an output",
         [&] {
             return output("Apart")->audioProvider()->mixConfiguration->soloSource() == source<AudibleSource>("Bars");
         }},
        {"mix", [&] { return output("Hall")->audioProvider()->mixConfiguration->title() == "Without the Stage"; }},
        {"row of a mix",
         [&] { return output("Hall")->audioProvider()->mixConfiguration->layerRepresentations.at(0)->mute(); }},
        {"loudspeakers",
         [&] { return settingsOf<HYAudioOutputDestinationSettings>("Hall")->outputDevice->name() == "Hall"; }},
        {"screen of an output", [&] { return settingsOf("Audience")->valueForKey("screenName") == "HDMI-1"; }},
        {"card", [&] { return settingsOf("Card")->ready(); }},
        {"NDI source",
         [&] {
             return isThere(source<HYDeviceVideoSource>("Gallery")->videoDevice, NDIStandIn::sourceNameFor("Gallery"));
         }},
        {"broadcast",
         [&] {
             const auto chosen =
                 settingsOf<HYStreamWriterOutputDestinationSettings>("Online")->selectedStreamingService();
             const auto youTube = std::dynamic_pointer_cast<HYYouTubeStreamingService>(chosen);
             return youTube && youTube->account->identifier() == "UC2001" && youTube->preferredBroadcast() == "Mass";
         }},
        {"source of a composition", [&] { return source("Framed")->isUsingSource(source("Bars").get()); }},
        {"source of a filter", [&] { return source("Corner")->isUsingSource(source("Bars").get()); }},
        {"source of a layer",
         [&] { return show->layers->layers().first()->editSetting()->usesSource(*source("Bars")); }}};

    const QVariantMap before = stored(path);
    for (const bool areOthersThere : {false, true}) {
        SCOPED_TRACE(areOthersThere ? "others are there" : "nothing is there");
        if (areOthersThere) plugInOthers();
        machine.launch();
        setKindsArePresent(false);
        show = open(path);
        ASSERT_TRUE(show);
        if (areOthersThere) {
            EXPECT_TRUE(eventually([&] { return !source<HYDeviceVideoSource>("Left")->isMissing(); })) << "a stand-in";
        }
        endTurn();
        ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
        show->close();
        setKindsArePresent(true);
        for (const char* key : {"sources", "layers", "documentState", "com.marbeck.document.audiograph"})
            EXPECT_EQ(differenceOfShows(before[key], stored(path)[key]).toStdString(), "") << key;
    }
    plugInWhatWasChosen();
    machine.launch();
    show = open(path);
    ASSERT_TRUE(show);
    for (const auto& [what, isBack] : choices) EXPECT_TRUE(eventually(isBack)) << what;
}

TEST_F(Choices, AShowIsEditedByWhatNobodyCanUndoToo) {
    plugInWhatWasChosen();
    machine.launch();
    show = open(path);
    ASSERT_TRUE(show);
    const auto left = source<HYDeviceVideoSource>("Left");
    ASSERT_TRUE(eventually([&] { return isThere(left->videoDevice, "webcam@1"); }));
    endTurn();
    EXPECT_FALSE(show->isDocumentEdited()) << "by its devices";

    const struct {
        Ref<Object> object;
        const char* path;
        QVariant value;
    } changes[] = {{settingsOf("Apart"), "streamAdvancedSettings.videoDataSettings.videoCodecType", HEVC},
                   {source("Corner"), "captureSystemAudio", true},
                   {source("Slides"), "gain", 0.5}};
    for (const auto& [object, path, value] : changes) {
        SCOPED_TRACE(path);
        const QVariant before = object->valueForKeyPath(path);
        EXPECT_TRUE(object->setValueForKeyPath(path, value));
        EXPECT_TRUE(show->isDocumentEdited());
        EXPECT_TRUE(object->setValueForKeyPath(path, before));
        EXPECT_FALSE(show->isDocumentEdited()) << "as it was again";
    }
}

} // namespace
} // namespace vela::testing
