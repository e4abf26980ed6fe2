#pragma once

#include "platform/capture/CameraFormat.h"
#include "platform/capture/CaptureReceiver.h"
#include "platform/object/Property.h"

namespace vela {

class CaptureRun;

// The model of the cameras that this application feeds itself.
inline const QString VirtualDeviceModelID = QStringLiteral("velaCastVirtualDeviceModelUID");

struct CameraIdentity {
    QString uniqueID; // the same after a restart; at another socket only if it has a serial number
    QString modelID, localizedName;
    bool isBuiltIn = false;
    bool isForbidden = false; // it has no formats then; once it is allowed, it goes and comes as a new camera
    QString soundDeviceMark;  // part of the UID of each sound device in the same housing; may be empty
    QString housing;          // the folder of that in /sys; may be empty
    // None when another camera of the model has the same, as cheap ones do.
    bool hasSerialNumber = false;
    QString otherID; // under which a show may know it from a time when that was otherwise; may be empty
};

// One camera or capture card, from being plugged in until it is unplugged; what comes back is another object. It is
// open only while it runs or is being set. Safe from any thread. The properties are there to be read and observed, on
// the thread that made the change; the functions change them, and a running camera follows after a short gap.
class Camera : public Object {
public:
    const CameraIdentity identity;
    Property<bool> connected{this, "connected", true};
    Property<QList<CameraInputSource>> inputSources{this, "inputSources"}; // empty when there is no choice
    Property<CameraInputSource> activeInputSource{this, "activeInputSource"};
    Property<QList<CameraFormat>> formats{this, "formats"}; // those of the active input
    Property<CameraFormat> activeFormat{this, "activeFormat"};
    // The camera runs at the shorter one. Invalid when the format names no rates.
    Property<MediaTime> activeVideoMinFrameDuration{this, "activeVideoMinFrameDuration"};
    Property<MediaTime> activeVideoMaxFrameDuration{this, "activeVideoMaxFrameDuration"};
    Property<int> exposureMode{this, "exposureMode"}, focusMode{this, "focusMode"};
    Property<int> whiteBalanceMode{this, "whiteBalanceMode"}, torchMode{this, "torchMode"};

    // Set the camera; fail, and change nothing, for what it does not offer. Setting what is set does not interrupt it.
    Result<void> setActiveInputSource(const QString& inputSourceID);
    // Keeps the rate if the format has it, else takes its fastest up to 60 a second.
    Result<void> setActiveFormat(const CameraFormat& format);
    // Sets the longest and shortest duration, which must lie in one range of the active format.
    Result<void> setActiveFrameDurations(const FrameRateRange& durations);
    // Returns at once, for some cameras take seconds. When the camera refuses, the mode goes back to what it was.
    Result<void> setMode(CameraControl control, int mode);

    // Ascending; empty when the camera lacks the control.
    virtual QList<int> supportedModes(CameraControl control) const = 0;
    int mode(CameraControl control) const;

    // Runs the camera until the token goes, which keeps it alive. A second stream finds it busy. Pictures last as long
    // as the rate says.
    [[nodiscard]] Token start(CaptureReceiver receiver);

    QString description() const override;

protected:
    explicit Camera(CameraIdentity identity) : identity(std::move(identity)) {}

    // For back ends: what the camera offers, and which of it is set.
    struct Offer {
        QList<CameraFormat> formats;
        CameraFormat format;
    };
    void takeOffer(const Offer& offer, Notices& notices);
    Property<int>& modeProperty(CameraControl control);

    // Called while nothing runs.
    virtual Result<Offer> selectInput(const QString& inputSourceID) = 0;
    // Called on a queue of its own, also while pictures are captured.
    virtual Result<void> applyMode(CameraControl control, int mode) = 0;
    // Delivers pictures until the run is interrupted or the camera fails.
    virtual Result<void> capture(CaptureRun& run, const CameraFormat& format, MediaTime frameDuration) = 0;

private:
    Result<void> attempt(CaptureRun& run);
    // Hold `mutex_`.
    FrameRateRange durations() const { return {activeVideoMinFrameDuration(), activeVideoMaxFrameDuration()}; }
    void changeFormat(const CameraFormat& format, const FrameRateRange& durations, Notices& notices);

    const Queue controls_{QStringLiteral("Camera controls")};
    std::mutex turn_;   // taken before `device_`, so that a stream that begins anew lets a waiting change go first
    std::mutex device_; // held while pictures are captured
    std::mutex mutex_;  // the last to be taken; for the run, and for changing format and rate as one
    CaptureRun* run_ = nullptr;
};

} // namespace vela
