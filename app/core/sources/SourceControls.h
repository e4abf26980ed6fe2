#pragma once

#include "platform/frames/MediaTime.h"
#include "platform/object/Result.h"
#include "platform/object/Value.h"

// What some kinds of sources can do beside giving pictures and sound. A kind derives from those that it offers.

namespace vela {

class HYMediaControllable;

class HYMediaControllableDelegate {
public:
    virtual ~HYMediaControllableDelegate() = default;
    virtual void availableMediaControlsDidChange(HYMediaControllable& source) = 0;
    virtual void playbackTimeDidChange(HYMediaControllable&) {}
};

// Plays something that can be stopped and wound. Controls are bits of HYMediaCommand.
class HYMediaControllable {
public:
    virtual ~HYMediaControllable() = default;
    virtual void setMediaControllableDelegate(const Weak<HYMediaControllableDelegate>& delegate) = 0;
    virtual bool isPlaying() const = 0;
    virtual MediaTime playbackTime() const = 0;
    virtual MediaTime playbackDuration() const = 0;
    virtual quint64 supportedMediaControls() const = 0;
    virtual quint64 availableMediaControls() const = 0; // now
    virtual bool showMediaControls() const { return true; }
    // A seek has its seconds under "time". Compositions call this on the thread that renders: it must not wait.
    virtual bool activateMediaControls(quint64 controls, const QVariantMap& options = {}) = 0;
    virtual bool deactivateMediaControls(quint64 controls) = 0;
};

// Steers a camera. Compositions call this on the thread that renders, and only while `hasPTZSupport` is set.
class HYSourcePTZControls {
public:
    virtual ~HYSourcePTZControls() = default;
    virtual void updatePTZValues(const QVariantMap& values) = 0;
};

// Shows something that has a name or identifier, such as a camera or a window.
class HYSourceChoosing {
public:
    virtual ~HYSourceChoosing() = default;
    // Whether all is there that these attributes of remote control choose. The error names what isn't.
    virtual Result<void> checkChoices(const QVariantMap& attributes) const = 0;
};

// Keeps a log for the user, which is observed as "logMessages".
class HYSourceLogging {
public:
    virtual ~HYSourceLogging() = default;
    virtual QStringList logMessages() const = 0;
    virtual void clearLog() = 0;
    virtual void saveLog() = 0;
};

} // namespace vela
