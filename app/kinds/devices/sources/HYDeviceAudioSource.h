#pragma once

#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/SourceControls.h"
#include "app/kinds/devices/HYDevice.h"

namespace vela {

class HYDeviceAudioSourceEffectsSubgraph;

// Plays two channels of a capture device, with its own delay, gain and dynamics. It is in the mixer whenever its device
// is there. Sources of a show with the same device and channels share their delay and dynamics.
class HYDeviceAudioSource : public AudibleSource, public HYSourceChoosing {
public:
    using AudibleSource::AudibleSource;
    void cleanup() override;

    // The input that was chosen, by its identity (see `choiceOf`), and the device that this is now, which is only read.
    // Another one brings the delay that the user last set for it.
    Property<QVariantMap> audioDeviceChoice{this, "audioDeviceChoice", {}, &HYDeviceAudioSource::findAudioDevice};
    Property<Ref<HYDevice>> audioDevice{this, "audioDevice", nullptr, &HYDeviceAudioSource::audioDeviceDidChange};
    Property<bool> delayActive{this, "delayActive", true};
    Property<double> delayTime{this, "delayTime", 0.0, &HYDeviceAudioSource::clipDelay}; // seconds
    InputDelay delay() const { return {delayActive, delayTime}; }

    // Each of the devices that it uses: the key of the property that has it, which ends with "Choice" for what was
    // chosen, and what remote control calls it.
    struct DeviceUse {
        QString key, apiName;
        QVariantMap choice;
        Ref<HYDevice> device;
        bool isVideo() const { return apiName.endsWith(u"video"); }
    };
    // Its sound, its picture and its fill. The base finds, saves and follows all of them.
    virtual QList<DeviceUse> devices() const;
    // When a chosen device may be there again: takes it, unless another one is on air in its place. Main thread.
    void lookUpDevices();
    // The camera takes the place of one that is away. Its card says so, where the user may keep it.
    void standIn(const QString& key, const Ref<HYDevice>& camera);

    // For left and right, from 0 on, as they were chosen; `channelMap()` is what the device has of them.
    Property<QList<int>> chosenChannels{this, "channelMap", {0, 1}};
    Property<bool> dynamicsUnitActive{this, "dynamicsUnitActive", true};
    Property<QVariantMap> dynamicsParameters{this, "dynamicsParameters"};

    // The caller's; null while the device is away. It sets the processor directly: `takeOverDynamicsParameters` makes
    // one step of undo of that.
    QWidget* dynamicsSettingsView() const;
    void takeOverDynamicsParameters();
    QString sharesResourcesWithOtherSourcesTooltip() const override;

    HYSourceCategory category() const override { return HYSourceCategory::Audio; }
    QString sortKeyLevel1() const override { return QStringLiteral("B"); }
    QString sortKeyLevel2() const override { return QString::number(sourceNumber()); }
    QString summaryLine() const override;
    QString description() const override;
    QVariantMap getPerformanceData() const override;
    QStringList keyPathsAffecting(const QString& key) const override;

    void setupAsNewSource() override;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;
    QMap<QString, QString> undoablePropertiesAndActionNames() const override;
    static void addSourceParameterDescriptions(QVariantList& descriptions);
    void addSourceSpecificAPIData(QVariantMap& attributes) const override;
    void updateWithAPIData(const QVariantMap& attributes) override;
    Result<void> checkChoices(const QVariantMap& attributes) const override;

    AudioInputKind audioInputKind() const override { return AudioInputKind::Device; }
    Ref<AudioInputDevice> audioInputDevice() const override { return audioDevice(); }
    QList<int> channelMap() const override;

protected:
    void setup() override;
    virtual void generateIcons();
    // After another device was put under that key.
    virtual void deviceDidChange(const QString& /*key*/) {}
    // The device that was chosen. It is offline if it is not there.
    static Ref<HYDevice> deviceOf(const QVariantMap& choice);
    static bool isPresent(const Ref<HYDevice>& device) { return device && device->connected(); }
    // A show made from a template names no devices: the n-th source takes the n-th that is free.
    virtual Ref<HYDevice> deviceInTemplate(const DeviceUse& use, qint64 index) const;
    // Not by the user's hand, so the device doesn't remember it.
    void takeDelay(const InputDelay& delay);

private:
    Ref<HYDeviceAudioSourceEffectsSubgraph> effects() const;
    double clipDelay(double seconds) { return seconds > 0 ? std::min(seconds, InputDelay::longest) : 0; }
    void findAudioDevice() { audioDevice = deviceOf(audioDeviceChoice); }
    void audioDeviceDidChange();
    void followUse(const QString& key);
    QVariantMap restoredChoice(const DeviceUse& use, const QVariantMap& properties) const;
    QVariantMap recordOf(const DeviceUse& use) const;
    void followAudioDevice();
    void delayDidChange();
    void applyDelay();
    void takeDelayFromMixer();
    void applyDynamics();
    void takeDynamicsFromMixer();
    void dynamicsDidChangeInMixer();

    std::recursive_mutex connectionMutex_; // for the next three; the engine never needs it
    Ref<HYDevice> connectedDevice_;
    QList<int> connectedChannels_;
    bool hasOwnDynamics_ = false;     // else the mixer's defaults count
    std::atomic<int> takesDelay_ = 0; // it is changed by others than the user
    std::vector<Token> observations_;
};

// Posted on the main queue after the source has left the mixer or joined it, with its device under "device".
inline const QString HYDeviceAudioSourceDidChangeAudioDeviceNotification =
    QStringLiteral("HYDeviceAudioSourceDidChangeAudioDeviceNotification");

} // namespace vela
