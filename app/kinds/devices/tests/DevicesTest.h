// A bare show with a mixer, and cameras and microphones that can be plugged in.
#pragma once

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/tests/RepositoryFixture.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/devices/cameras/NMMAVCaptureDevice.h"
#include "app/kinds/devices/sources/HYDeviceVideoSource.h"
#include "platform/audio/SimulatedAudioDevices.h"
#include "platform/capture/SimulatedCameras.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/ListController.h"

namespace vela::testing {

// A network feed with pictures and sound, which notes what it is told.
class ProbeFeed : public NMMCaptureDevice {
public:
    explicit ProbeFeed(const QString& name) {
        deviceIdentifier = name;
        displayName = name;
        modelIdentifier = NDIModelIdentifier;
        setAudioChannelCount(2);
    }
    std::atomic<int> running = 0;
    std::atomic<bool> isOnPreview = false, isOnProgram = false;
    Property<QVariantMap> steering{this, "steering"};

    HYDeviceType deviceType() const override { return HYDeviceType::NDI; }
    bool hasMediaType(MediaType type) const override { return type == MediaType::Muxed; }
    void startMediaType(MediaType, const Queue&) override { ++running; }
    void stopMediaType(MediaType) override { --running; }
    void loadSettings(const QVariantMap&) override {}
    QVariantMap saveSettings() const override { return {}; }
    void setTally(bool preview, bool program) override { isOnPreview = preview, isOnProgram = program; }
    void updatePTZValues(const QVariantMap& values) override { steering = values; }
};

class DevicesTest : public RepositoryTest {
protected:
    DevicesTest() {
        UserDefaults::standard().remove("HYDeviceDefaults");
        Cameras::setShared(cameras);
        AudioDevices::setShared(sound);
        show->audioMixer = make<HYAudioGraph>(HYAudioGraph::Context{.layersController = make<ListController>()});
        relaunch();
    }
    ~DevicesTest() override {
        repository->cleanup();
        show->audioMixer->cleanup();
        HYDeviceManager::setSharedDeviceManager(nullptr);
    }

    void relaunch() {
        HYDeviceManager::setSharedDeviceManager(registry =
                                                    make<HYDeviceManager>(QStringList{"NMMAVCaptureDeviceManager"}));
        EXPECT_TRUE(eventually([&] { return registry->areDeviceListsInitialized(); }));
    }
    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 30000); }
    bool comesToBe(const QString& identifier, bool isConnected) const {
        return eventually([&] {
            const auto device = registry->deviceWithIdentifier(identifier);
            return device && device->connected() == isConnected;
        });
    }
    // Plugs in a camera, whose microphone is the one whose name has the camera's in it.
    Ref<SimulatedCamera> plugCamera(const QString& name, const QString& model = {}) {
        const auto camera = cameras->plugIn({.identity = {.uniqueID = name,
                                                          .modelID = model.isEmpty() ? name : model,
                                                          .localizedName = name,
                                                          .soundDeviceMark = name},
                                             .modes = {{CameraControl::Focus, {ModeLocked, ModeContinuousAuto}}}});
        EXPECT_TRUE(comesToBe(name, true));
        return camera;
    }
    void unplug(const Ref<Camera>& camera) {
        cameras->unplug(camera);
        EXPECT_TRUE(comesToBe(camera->identity.uniqueID, false));
    }
    AudioDeviceId plugMicrophone(const QString& name, int channels = 2) {
        const auto id = sound->plugIn({.uid = name, .name = name, .inputChannels = channels, .sampleRate = 48000});
        EXPECT_TRUE(comesToBe(name, true));
        return id;
    }

    template <typename T> Ref<T> inserted(const Ref<HYSource>& source) {
        UndoDisabled disabled(show->undo);
        repository->insertSource(source);
        return std::static_pointer_cast<T>(source);
    }
    Ref<HYSource> fromTemplate(const QString& className, int number) const {
        const auto templates = SourceKind::allTemplates();
        return std::ranges::find(templates, className, &SourceTemplateRecord::className)->instantiate(show, number);
    }
    Ref<HYDeviceVideoSource> addCamera(int number = 1) {
        return inserted<HYDeviceVideoSource>(fromTemplate("HYVideoDeviceSourceTemplate", number));
    }
    Ref<HYDeviceAudioSource> addAudio(int number = 1) {
        return inserted<HYDeviceAudioSource>(fromTemplate("HYAudioDeviceSourceTemplate", number));
    }
    template <typename T> Ref<T> restore(QVariantMap record, const QString& identifier) {
        record.insert("identifier", identifier);
        const auto source = make<T>(show);
        source->setIdentifier(identifier);
        source->setCreator(show->creator());
        EXPECT_TRUE(source->setupWithProperties(record));
        return inserted<T>(source);
    }
    static bool shows(const HYSource& source, QSize size) {
        return eventually([&] {
            const auto frame = source.videoFrame();
            return frame && frame->videoSize() == size;
        });
    }

    const std::shared_ptr<SimulatedCameras> cameras = std::make_shared<SimulatedCameras>();
    const std::shared_ptr<SimulatedAudioDevices> sound = std::make_shared<SimulatedAudioDevices>();
    Ref<HYDeviceManager> registry;
};

} // namespace vela::testing
