#pragma once

#include "app/base/uikit/values/HYAudioMeterValues.h"
#include "platform/object/Object.h"

namespace vela {

class NMVideoFrame;
enum HYRenderingTarget : unsigned;

// How a source is used; the highest counts.
enum HYTallyState : unsigned {
    HYTallyStateOff = 0,
    HYTallyStateInUse = 10, // only for its sound, or by an output that is not running
    HYTallyStatePreview = 20,
    HYTallyStateEffect = 30,
    HYTallyStateProgram = 40,
};

// What kind of pictures a source gives. Compositions are told the number.
enum class HYVideoSourceType { NoVideo = -1, Still = 0, Clip = 1, Live = 2 };

// What the renderers of compositions know of a source that gives one of their inputs its picture or sound. Sources are
// Objects that also derive from this; the bodies here are their defaults. From any thread: the program's calls most of
// it for each frame, so nothing here may wait.
class RenderedSource {
public:
    virtual ~RenderedSource() = default;

    virtual QString identifier() const = 0;
    virtual QString name() const { return {}; }
    virtual QString typeIdentifier() const { return {}; }
    virtual bool isAvailableForUse() const { return true; }
    virtual HYVideoSourceType type() const { return HYVideoSourceType::NoVideo; }
    // Whether it is of a kind with pictures, even if it has none now.
    bool isVideoSource() const { return type() != HYVideoSourceType::NoVideo; }
    virtual bool hasAudio() const { return false; }
    // Whether it is known by now if it has pictures and sound, and in which size: a file may still be on its way.
    virtual bool isKnown() const { return true; }

    // In pairs, for each target. These two may take their time.
    virtual void activateForRenderingTarget(HYRenderingTarget target) = 0;
    virtual void deactivateForRenderingTarget(HYRenderingTarget target) = 0;
    // Each engine and output tells how it uses the source. The holder is known weakly.
    virtual void updateTallyState(HYTallyState, const Object* /*holder*/) {}
    virtual HYTallyState tallyState() const { return HYTallyStateOff; }

    // Called in this order by each renderer for each frame, with the seconds of its own clock.
    virtual void startRolling(double /*time*/) {}
    virtual void cycleWithLayerTime(double /*time*/, double /*frameDuration*/) {}
    virtual std::shared_ptr<NMVideoFrame> getVideoFrameForTime(double /*time*/) { return nullptr; }
    // The latest one that came.
    virtual std::shared_ptr<NMVideoFrame> unfilteredVideoFrame() const { return nullptr; }

    // What compositions may ask beside the picture.
    virtual double remainingTime() const { return -1; } // seconds; -1 when no end is known
    virtual QVariantMap data() const { return {}; }
    // None for a kind without sound.
    virtual std::optional<HYAudioMeterValues> meterValues() const { return std::nullopt; }

    // What compositions may tell, on the thread that renders and in every frame for as long as they hold it.
    virtual void processMetaData(const QVariantMap&) {}
    virtual void processPTZValues(const QVariantMap&) {}
};

// In the meta data: the name of a media command.
inline const QString HYSourceMediaControlCommandKey = QStringLiteral("mediaControlCommand");

// Who made a source, a renderer or a document; automatic choices are made for the last two only.
enum class HYSourceOfCreation : quint64 { Restored = 0, User = 1, DocumentTemplate = 2 };

class HYSourceOfCreationProtocol {
public:
    virtual ~HYSourceOfCreationProtocol() = default;
    virtual HYSourceOfCreation creator() const = 0;
    virtual void setCreator(HYSourceOfCreation creator) = 0;
};

} // namespace vela
