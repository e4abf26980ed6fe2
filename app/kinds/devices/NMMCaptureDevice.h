#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

namespace vela {

class NMMCaptureDevice;

// The family of a device. Cards and feeds that are offline count as System.
enum class HYDeviceType { Any = 0, System = 1, IOS = 2, DeckLink = 3, NDI = 4, AJA = 5, KeyAndFill = 6 };

// The model of all NDI feeds. One of them never stands in for another.
inline const QString NDIModelIdentifier = QStringLiteral("NDI® Source");

class NMMCaptureDeviceDelegate {
public:
    virtual ~NMMCaptureDeviceDelegate() = default;
    // Called on the queue that was given for the buffer's media type. Only late pictures are dropped.
    virtual void captureDeviceDidOutputSampleBuffer(NMMCaptureDevice& device, const SampleBufferRef& buffer) = 0;
    virtual void captureDeviceDidDropSampleBuffer(NMMCaptureDevice& device, const SampleBufferRef& buffer) = 0;
    // The rest on any thread. A failure is logged and warned of, until another takes its place or the next picture
    // comes.
    virtual void captureDeviceDidFail(NMMCaptureDevice& device, const QString& reason) = 0;
    virtual void captureDeviceDidOutputMetadata(NMMCaptureDevice& device, const QVariantMap& metadata) = 0;
    virtual void captureDeviceDidUpdatePTZValues(NMMCaptureDevice& device, const QVariantMap& values) = 0;
    virtual void hasNewSettings(NMMCaptureDevice& device) = 0;
};

// A piece of capture hardware or a feed, from its discovery until it vanishes. Safe from any thread. Its own settings
// are shown by the view that was added for its class under `deviceSettingsRole`.
class NMMCaptureDevice : public Object {
public:
    Property<QString> deviceIdentifier{this, "deviceIdentifier"}; // is stored; may be empty
    Property<QString> modelIdentifier{this, "modelIdentifier"}, displayName{this, "displayName"};
    Property<bool> connected{this, "connected", true};
    Property<QString> obstacle{this, "obstacle"}; // why nothing can come of it while it is connected
    // Whether its identifier names this piece of hardware, wherever it is plugged in.
    Property<bool> hasSerialNumber{this, "hasSerialNumber"};
    Property<QString> otherIdentifier{this, "otherIdentifier"}; // under which older shows may know it; may be empty
    // The socket of a device whose identifier has but a number to tell it from others of its model; may be empty.
    Property<QString> place{this, "place"};

    // The device's wrapper, for as long as it is in one, also while it does not run. Held weakly; may be null.
    Ref<NMMCaptureDeviceDelegate> delegate() const;
    void setDelegate(const Weak<NMMCaptureDeviceDelegate>& delegate);

    virtual HYDeviceType deviceType() const { return HYDeviceType::System; }
    virtual bool hasMediaType(MediaType type) const = 0;
    bool isVideoDevice() const { return hasMediaType(MediaType::Video) || hasMediaType(MediaType::Muxed); }
    bool isAudioDevice() const { return hasMediaType(MediaType::Audio) || hasMediaType(MediaType::Muxed); }
    // The settings of a feed tell how a show wishes to receive it. Those of all others, such as a camera's exposure,
    // are the state of one thing that all shows see. Known of stand-ins, too.
    bool isFeed() const { return modelIdentifier() == NDIModelIdentifier; }

    // Video and Audio run apart from each other; what the device lacks is ignored. Both are called on the serial queue
    // on which the buffers are wanted, so neither may wait for it.
    virtual void startMediaType(MediaType type, const Queue& queue) = 0;
    virtual void stopMediaType(MediaType type) = 0;
    // Somebody joins those who take its pictures. What stands still sends the latest once more.
    virtual void repeatPicture() {}

    // A property list that only the device reads. What is missing or wrong is passed over. Never waits for a driver.
    virtual void loadSettings(const QVariantMap& settings) = 0;
    virtual QVariantMap saveSettings() const = 0;
    // A feed comes to all shows at once: as large as the most demanding of those wishes it that show it.
    virtual void receiveFor(const QList<QVariantMap>& /*settingsOfShows*/) {}
    // The size of the pictures of the show that it is for: what nobody has chosen suits that.
    Property<QSize> sizeOfShow{this, "sizeOfShow", {}, &NMMCaptureDevice::followSizeOfShow};
    // Said by whoever changed a setting; if it is one of `persistedSettings`, the delegate stores them all.
    void captureDeviceHasNewSettings(const QString& name);

    virtual AudioStreamDescription audioDescription() const { return {}; } // all 0 when unknown
    // Their names. Some devices tell only with their first sound how many there are.
    Property<QStringList> audioChannels{this, "audioChannels"};
    // Of a sound device that the audio engine reads by itself. Such a device delivers no buffers.
    virtual QString audioDeviceUid() const { return {}; }
    // The devices that belong with this one, such as a camera's microphone.
    virtual QStringList linkedDeviceIdentifiersWithMediaType(MediaType) const { return {}; }

    // For devices with a light or a motor. Called on threads that render: they must not wait.
    virtual void setTally(bool /*isOnPreview*/, bool /*isOnProgram*/) {}
    virtual void updatePTZValues(const QVariantMap&) {}

    QString description() const override;

protected:
    virtual QStringList persistedSettings() const { return {}; }
    virtual void followSizeOfShow() {}
    // "Ch. 1" and so on.
    void setAudioChannelCount(int count);
    void reportSettings();

private:
    mutable std::mutex delegateMutex_;
    Weak<NMMCaptureDeviceDelegate> delegate_;
};

// The role under which a device's view for that media type is added.
QString deviceSettingsRole(MediaType type);

// The keys of pan, tilt and zoom. Devices report the first four; all may be sent to them.
inline const QString HYDevicePTZSupported = QStringLiteral("HYDevicePTZSupported");
inline const QString HYDevicePTZPan = QStringLiteral("HYDevicePTZPan");
inline const QString HYDevicePTZTilt = QStringLiteral("HYDevicePTZTilt");
inline const QString HYDevicePTZZoom = QStringLiteral("HYDevicePTZZoom");
inline const QString HYDevicePTZPanSpeed = QStringLiteral("HYDevicePTZPanSpeed");
inline const QString HYDevicePTZTiltSpeed = QStringLiteral("HYDevicePTZTiltSpeed");
inline const QString HYDevicePTZZoomSpeed = QStringLiteral("HYDevicePTZZoomSpeed");
inline const QString HYDevicePTZStorePreset = QStringLiteral("HYDevicePTZStorePreset");
inline const QString HYDevicePTZRecallPreset = QStringLiteral("HYDevicePTZRecallPreset");
inline const QString HYDevicePTZRecallSpeed = QStringLiteral("HYDevicePTZRecallSpeed");

} // namespace vela
