#include "DevicesTest.h"
#include "app/base/shell/settings/HYUserDefaults.h"
#include "platform/object/NotificationCenter.h"

#include <thread>

namespace vela::testing {
namespace {

using Registry = DevicesTest;

TEST_F(Registry, AModelStandsInForItsKindButNoFeedForAnother) {
    const auto first = plugCamera("left", "C9");
    const auto wrapper = registry->deviceWithIdentifier("left");
    EXPECT_EQ(registry->deviceWithProperties({{"uniqueID", "elsewhere"}, {"modelUniqueID", "C9"}}), wrapper);
    unplug(first);
    plugCamera("right", "C9");
    EXPECT_EQ(registry->deviceWithIdentifier("right"), wrapper);

    const auto feed = make<ProbeFeed>("one");
    registry->addCaptureDevice(feed);
    registry->removeCaptureDevice(feed);
    registry->addCaptureDevice(make<ProbeFeed>("two"));
    registry->addCaptureDevice(make<ProbeFeed>("two"));
    EXPECT_FALSE(registry->deviceWithIdentifier("one")->connected());
    EXPECT_EQ(registry->devices.size(), 3);
    EXPECT_EQ(registry->videoDevicesWithType(HYDeviceType::NDI).size(), 1);
}

TEST_F(Registry, LeavesOutOurOwnCameraAndThoseOfCards) {
    cameras->plugIn({.identity = {"own", VirtualDeviceModelID, "velaCast"}});
    cameras->plugIn({.identity = {"card", "card", "Blackmagic UltraStudio"}});
    plugCamera("plain");
    EXPECT_EQ(registry->devices.size(), 1);
}

TEST_F(Registry, LeavesOutOurOwnSoundButNotWhatOthersPlayToUs) {
    sound->plugIn({.uid = "velaCast:1", .name = "output", .inputChannels = 2, .sampleRate = 48000});
    sound->plugIn({.uid = "velaCast:2.in", .name = "sink", .outputChannels = 2, .sampleRate = 48000});
    sound->plugIn({.uid = "velaCast_2.in.monitor", .name = "monitor", .inputChannels = 2, .sampleRate = 48000});
    plugMicrophone("velaCast:2");
    EXPECT_EQ(registry->devices.size(), 1);
}

TEST_F(Registry, ListsTheDefaultMicrophoneFirstAndMonitorsLast) {
    plugMicrophone("speakers.monitor");
    plugMicrophone("line");
    sound->setDefaultDevice(AudioDevices::Input, plugMicrophone("headset"));
    relaunch();
    QStringList names;
    for (const auto& device : registry->audioDevices()) names.append(device->name);
    EXPECT_EQ(names.join(' ').toStdString(), "headset line speakers.monitor");
}

TEST_F(Registry, LosesNoDeviceOfThreeDiscoveriesAtOnce) {
    {
        std::vector<std::jthread> discoveries;
        for (int family = 0; family < 3; ++family)
            discoveries.emplace_back([&, family] {
                for (int round = 0; round < 30; ++round) {
                    const auto feed = make<ProbeFeed>(QString::number(family * 100 + round % 10));
                    registry->addCaptureDevice(feed);
                    if (round < 20) registry->removeCaptureDevice(feed);
                }
            });
    }
    EXPECT_EQ(registry->devices.size(), 30);
    EXPECT_EQ(registry->videoDevicesWithType(HYDeviceType::NDI).size(), 30);
}

TEST_F(Registry, RemembersWhatTheUserSetButNotWhatAShowBrought) {
    plugMicrophone("mic");
    registry->deviceWithIdentifier("mic")->captureDevice()->delayTime = 0.25;
    EXPECT_EQ(registry->deviceWithProperties({{"uniqueID", "mic"}, {"HYInputDelayTime", 99}})->delayTime(), 2);
    relaunch();
    EXPECT_EQ(registry->deviceWithIdentifier("mic")->delayTime(), 0.25);
    EXPECT_TRUE(registry->deviceWithIdentifier("mic")->delayActive());
}

TEST_F(Registry, WhatAShowBroughtOutlastsItsOpening) {
    plugMicrophone("mic");
    const auto device = registry->deviceWithProperties({{"uniqueID", "mic"}, {"HYInputDelayTime", 0.4}});
    const auto delayAfterTelling = [&](QSize size) {
        NotificationCenter::shared().post(HYDocumentVideoSizeDidChangeNotification, show.get(),
                                          {{HYDocumentVideoSizeKey, size}});
        return device->delayTime();
    };
    EXPECT_EQ(delayAfterTelling({1280, 720}), 0.4);
    EXPECT_EQ(delayAfterTelling({1280, 720}), 0.4);
    EXPECT_EQ(delayAfterTelling({1920, 1080}), 0);
}

TEST_F(Registry, ACameraWithoutSettingsTakesTheShowsSizeAtAFluentRate) {
    HYUserDefaults::setUserDefaultSize({1280, 720}, "HYDeviceDefaultFallbackVideoFormat");
    const auto camera = plugCamera("cam");
    EXPECT_EQ(formatIdentifier(camera->activeFormat()).toStdString(), "video 1280x720 dmb1");
    registry->deviceWithProperties({{"uniqueID", "cam"}, {"settings", QVariantMap{{"formatIdentifier", "other"}}}});
    EXPECT_EQ(camera->activeFormat().subtype, CameraFormat::MotionJPEG);
}

TEST(CaptureFormats, AreStoredAsTheseTexts) {
    FormatDescription sound{.mediaType = MediaType::Audio, .audio = AudioStreamDescription::interleaved(48000, 2, 16)};
    EXPECT_EQ(formatIdentifier(sound).toStdString(), "audio 48000 lpcm:12 16:2");
    const CameraFormat interlaced{{1920, 1080}, CameraFormat::UYVY, 2};
    EXPECT_EQ(formatIdentifier(interlaced).toStdString(), "video 1920x1080i 2vuy");
    EXPECT_EQ(formatIdentifier(formatDescription(interlaced), MediaTime(1001, 30000)).toStdString(),
              "video 1920x1080i 1001/30000 2vuy");
    EXPECT_FALSE(NMMPixelAspectRatioFromDictionary(QVariantMap{{"horizontalSpacing", -1}, {"verticalSpacing", 1}}));
}

} // namespace
} // namespace vela::testing
