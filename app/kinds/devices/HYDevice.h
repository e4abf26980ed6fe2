#pragma once

#include "app/core/interfaces/AudioInputDevice.h"
#include "app/core/interfaces/RenderedSource.h"
#include "app/kinds/devices/NMMCaptureDevice.h"
#include "platform/frames/FieldSeparator.h"
#include "platform/object/WeakList.h"

namespace vela {

class HYDevice;
class HYSource;
class Show;

// Takes a device's pictures.
class HYDeviceVideoDelegate {
public:
    virtual ~HYDeviceVideoDelegate() = default;
    // On the device's video queue.
    virtual void deviceDidOutputVideoSampleBuffer(HYDevice& device, const SampleBufferRef& buffer) = 0;
    // Whoever changes these calls the device's `updateCaptureDeviceTallyState`.
    virtual HYTallyState programTallyState() const = 0;
    virtual HYTallyState previewTallyState() const = 0;
    virtual void deviceDidReceiveMetadata(HYDevice&, const QVariantMap&) {}
    virtual void deviceDidUpdatePTZValues(HYDevice&, const QVariantMap&) {}
};

// How late a source plays the sound of a device, to bring it in time with pictures that come late.
struct InputDelay {
    static constexpr double longest = 2;
    bool isActive = true;
    double seconds = 0;
    bool operator==(const InputDelay&) const = default;

    // As shows and the user's defaults have it; what is missing there comes from `otherwise`.
    void addTo(QVariantMap& dictionary) const;
    static InputDelay fromDictionary(const QVariantMap& dictionary, const InputDelay& otherwise);
};

// What sources hold of a capture device. It stays while the hardware comes and goes, and runs the device for as long as
// somebody takes its pictures or its sound. All open shows share it: each keeps its own settings of it, and the device
// follows the one that leads. Safe from any thread.
class HYDevice : public Object, public AudioInputDevice, public NMMCaptureDeviceDelegate {
    Property<Ref<NMMCaptureDevice>> captureDevice_{this, "captureDevice"};
    Computed<QString> identifier_{
        this, "deviceIdentifier", {"captureDevice.deviceIdentifier"}, [this] { return deviceIdentifier(); }};

public:
    explicit HYDevice(const Ref<NMMCaptureDevice>& device);
    ~HYDevice() override;

    Ref<NMMCaptureDevice> captureDevice() const { return captureDevice_; } // never null
    // For the registry. The one before is stopped; one that returns gets the settings that it had.
    void updateCaptureDevice(const Ref<NMMCaptureDevice>& device);

    QString deviceIdentifier() const override { return captureDevice_->deviceIdentifier; }
    QString modelIdentifier() const { return captureDevice_->modelIdentifier; }
    Computed<QString> name{
        this, "name", {"captureDevice.displayName"}, [this] { return captureDevice_->displayName(); }};
    Computed<bool> connected{
        this, "connected", {"captureDevice.connected"}, [this] { return captureDevice_->connected(); }};
    // Why it gives nothing although it is wanted; only read. The second also tells that it is not there.
    Property<QString> failure{this, "failure"};
    Computed<QString> trouble{this,
                              "trouble",
                              {"captureDevice.connected", "captureDevice.obstacle", "failure"},
                              [this] { return textOfTrouble(); }};
    bool isVideoDevice() const { return captureDevice_->isVideoDevice(); }
    bool isAudioDevice() const { return captureDevice_->isAudioDevice(); }
    HYDeviceType type() const;
    QString deviceTypeIdentifier() const;
    QString description() const override;

    // ---- Whose settings it has

    // A source says which device it has chosen, also while it doesn't use it. Held weakly.
    void addChooser(const Ref<HYSource>& source);
    void removeChooser(const HYSource* source);
    QList<Ref<HYSource>> choosers() const { return choosers_.all(); }
    // Of the shows that are on air with the device, or else of all that have chosen it, the one that showed or set it
    // last; else the first. Null without any. Its settings are loaded before the device runs: while somebody sees it,
    // only a hand changes it. A feed comes as large as any show wishes that shows it.
    Ref<Show> leader() const;
    // That show is about to show the device, or to set it. Waits for its queue.
    void prepareFor(const Ref<Show>& show);
    // Another show that is on air with the device, and would show whatever is set in that one. Null when both are on
    // air.
    Ref<Show> showOnAirOutside(const Show& show) const;
    // What that show has set on the device, whatever it has now; empty for nothing.
    QVariantMap settings(const Ref<Show>& show) const;
    void keep(const Ref<Show>& show, const QVariantMap& settings);
    // What was not chosen suits the size of the leader's pictures, also while it runs.
    void followSizeOf(const Show& show) const;

    // Consumers are held weakly. These wait for the queue of their media type: after a removal no buffer comes. When
    // the device has returned, consumers add themselves again.
    void addVideoDelegate(const Ref<HYDeviceVideoDelegate>& delegate, bool startDevice = true);
    void startDeviceIfNecessary();
    void removeVideoDelegate(const HYDeviceVideoDelegate* delegate);
    void addAudioDelegate(const Ref<HYAudioDataProviderDelegate>& delegate) override;
    void removeAudioDelegate(const HYAudioDataProviderDelegate* delegate) override;
    // Tells the device whether any consumer is in the preview, and in the program.
    void updateCaptureDeviceTallyState();

    Computed<QStringList> inputChannels{
        this, "inputChannels", {"captureDevice.audioChannels"}, [this] { return captureDevice_->audioChannels(); }};
    QString audioDeviceUid() const override { return captureDevice_->audioDeviceUid(); }
    QList<int> validateChannelMap(const QList<int>& map) const override;

    // Its names and settings.
    QVariantMap dictionaryRepresentation() const;
    // What this user last set for it on this computer.
    InputDelay usualDelay() const;
    void setUsualDelay(const InputDelay& delay) const;

    void captureDeviceDidOutputSampleBuffer(NMMCaptureDevice& device, const SampleBufferRef& buffer) override;
    void captureDeviceDidDropSampleBuffer(NMMCaptureDevice& device, const SampleBufferRef& buffer) override;
    void captureDeviceDidFail(NMMCaptureDevice& device, const QString& reason) override;
    void captureDeviceDidOutputMetadata(NMMCaptureDevice& device, const QVariantMap& metadata) override;
    void captureDeviceDidUpdatePTZValues(NMMCaptureDevice& device, const QVariantMap& values) override;
    void hasNewSettings(NMMCaptureDevice& device) override;

protected:
    void setup() override;

private:
    struct Medium {
        const MediaType type;
        const Queue queue;
        Ref<NMMCaptureDevice> running; // belongs to the queue
        // Null only stops.
        void run(const Ref<NMMCaptureDevice>& device);
    };
    struct Kept {
        Weak<Show> show;
        QVariantMap settings;
    };
    QList<Ref<Show>> shows(bool areOnAir) const;
    Kept& keptBy(const Ref<Show>& show); // under the lock
    // As the leader has set it, or else as this user had it last.
    void loadSettings(NMMCaptureDevice& device) const;
    void loadSettingsAtRest() const;
    void receiveForAll() const;
    bool isSeen() const;
    void handOn(const SampleBufferRef& picture);
    void reportFailure(const QString& reason);
    QString textOfTrouble() const;

    Medium video_, audio_;
    WeakList<HYSource> choosers_;
    mutable std::mutex keptMutex_;
    std::vector<Kept> kept_; // who showed or set it last comes last, and who has only chosen it first
    WeakList<HYDeviceVideoDelegate> videoDelegates_;
    WeakList<HYAudioDataProviderDelegate> audioDelegates_;
    std::recursive_mutex tallyMutex_;
    double lastDropLogged_ = -INFINITY; // belongs to the video queue, as the next two
    FieldSeparator fields_;
    Timer secondField_; // until it is due
};

// Names the device for a source that chooses it. Empty for none.
QVariantMap choiceOf(const Ref<HYDevice>& device);

// Among a device's entries in the user default "HYDeviceDefaults".
inline const QString HYDeviceSettingsKey = QStringLiteral("HYDeviceInternalSettingsUserDefaults");

// The user default that keeps all devices from being set as they were the last time.
inline const QString DisableMagicDevicePreferencesKey = QStringLiteral("DisableMagicDevicePreferences");

} // namespace vela
