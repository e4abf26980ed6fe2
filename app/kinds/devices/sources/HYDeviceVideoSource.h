#pragma once

#include "app/core/sources/SourceControls.h"
#include "app/core/sources/base/AwaitedSource.h"
#include "app/kinds/devices/sources/HYDeviceAudioSource.h"

namespace vela {

// Shows a camera, a card's input or a feed, with the sound of the same or another device. It takes pictures only while
// it is active, and goes on by itself when its device returns.
class HYDeviceVideoSource : public HYDeviceAudioSource,
                            public HYDeviceVideoDelegate,
                            public HYSourcePTZControls,
                            public FirstPictureOnDemand {
public:
    using HYDeviceAudioSource::HYDeviceAudioSource;
    ~HYDeviceVideoSource() override;

    // The camera that was chosen, by its identity, and what gives the pictures now: that one, or a camera that stands
    // in for it. The second is only read.
    Property<QVariantMap> videoDeviceChoice{this, "videoDeviceChoice", {}, &HYDeviceVideoSource::findVideoDevice};
    Property<Ref<HYDevice>> videoDevice{this, "videoDevice"};
    Computed<bool> isMissing{this, "isMissing", {"videoDevice.connected"}, [this] { return lacksDevice(); }};
    // For a new source: of the devices of that type that no other source of the show has, the one of the source's
    // number, else the first; and the sound that goes with it.
    void chooseDevicesOfType(HYDeviceType type);
    // Whether some source of the show has the device for its pictures.
    static bool isShownIn(const Show& show, const Ref<HYDevice>& device);
    // Names both.
    static QString summaryOfDevices(const Ref<HYDevice>& video, const Ref<HYDevice>& audio);

    HYSourceCategory category() const override { return HYSourceCategory::Video; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
    bool hasAudio() const override { return bool(audioDevice()); }
    QString sortKeyLevel1() const override { return QStringLiteral("A"); }
    QString summaryLine() const override { return summaryOfDevices(videoDevice, audioDevice); }
    MediaTime expectedFrameRate() const override;
    QVariantMap data() const override { return data_; } // the feed's latest metadata
    QIcon defaultLayerSettingIcon() const override;
    QStringList keyPathsAffecting(const QString& key) const override;

    // A source for which no device is chosen shows nothing, as in a show that was just opened.
    bool bringFirstPicture() override { return !videoDevice() || videoFrame(); }
    void holdFirstPicture(bool /*holds*/) override {}
    bool holdsFirstPicture() const override { return false; }

    QList<DeviceUse> devices() const override;

    void setupAsNewSource() override;
    QMap<QString, QString> undoablePropertiesAndActionNames() const override;
    static void addSourceParameterDescriptions(QVariantList& descriptions);
    void addSourceSpecificAPIData(QVariantMap& attributes) const override;
    void updateWithAPIData(const QVariantMap& attributes) override;

    void deactivateForRenderingTarget(HYRenderingTarget target) override;
    void updateTallyState(HYTallyState state, const Object* holder) override;
    HYTallyState programTallyState() const final { return programTallyState_; }
    HYTallyState previewTallyState() const final { return previewTallyState_; }
    void updatePTZValues(const QVariantMap& values) override;
    void deviceDidOutputVideoSampleBuffer(HYDevice& device, const SampleBufferRef& buffer) override;
    void deviceDidReceiveMetadata(HYDevice&, const QVariantMap& metadata) override { data_ = metadata; }
    void deviceDidUpdatePTZValues(HYDevice& device, const QVariantMap& values) override;

protected:
    void setup() override;
    void didActivate() override;
    void didDeactivate() override;
    void generateIcons() override;
    void deviceDidChange(const QString& key) override;
    Ref<HYDevice> deviceInTemplate(const DeviceUse& use, qint64 index) const override;
    virtual bool lacksDevice() const { return !isPresent(videoDevice); }
    // Takes the device's pictures, or no longer. Called on any thread when the source's activity, its video device or
    // that one's presence may have changed.
    virtual void followVideoDevice();

private:
    void findVideoDevice() { videoDevice = deviceOf(videoDeviceChoice); }

    Property<QVariantMap> data_{this, "data"};
    std::atomic<HYTallyState> programTallyState_ = HYTallyStateOff, previewTallyState_ = HYTallyStateOff;
    std::mutex registrationMutex_; // taken after the one of activation
    Ref<HYDevice> registeredDevice_;
    std::atomic<bool> showsFormerDevice_ = false; // whose last picture stays until the next one has woken
    std::vector<Token> observations_;
};

} // namespace vela
