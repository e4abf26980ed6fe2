#pragma once

#include "platform/audio/AudioBufferList.h"
#include "platform/frames/AudioFormat.h"
#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

#include <optional>
#include <vector>

namespace vela {

class AudioKernel;
class AudioParameters;
class AudioRenderNetwork;
struct AudioKernelSetup;
struct AudioUnitClass;

// What a unit does. The codes are stored.
enum class AudioUnitKind : uint32_t {
    MatrixMixer = 0x6d786d78,   // 'mxmx'
    StereoMixer = 0x736d7872,   // 'smxr'
    Varispeed = 0x76617269,     // 'vari'
    Dynamics = 0x64636d70,      // 'dcmp'
    Delay = 0x64656c79,         // 'dely'
    GenericOutput = 0x67656e72, // 'genr'
    Device = 0x6168616c,        // 'ahal', see AudioDeviceUnit
};
enum class AudioUnitType : uint32_t {
    Output = 0x61756f75,    // 'auou'
    Effect = 0x61756678,    // 'aufx'
    Mixer = 0x61756d78,     // 'aumx'
    Converter = 0x61756663, // 'aufc'
};

// A four-character code as text.
QString fourCharText(uint32_t code);

enum class AudioScope : uint32_t { Global = 0, Input = 1, Output = 2 };

enum AudioRenderFlag : uint32_t {
    AudioPreRender = 4,
    AudioPostRender = 8,
    AudioOutputIsSilence = 16, // set by who fills the buffers with nothing but silence
};

// Fills all buffers with `frames` frames. Runs on the rendering thread, so it must not allocate, lock, log or wait.
// What it answers beside 0 counts as silence.
using AudioRenderCallback = std::function<AudioStatus(uint32_t& flags, const AudioTimeStamp& time, uint32_t bus,
                                                      uint32_t frames, const AudioBufferList& buffers)>;
// Called before and after each render of a unit, told apart by the flags; the buffers are those being filled.
using AudioRenderNotification = std::function<void(uint32_t flags, const AudioTimeStamp& time, uint32_t bus,
                                                   uint32_t frames, const AudioBufferList& buffers)>;

struct AudioParameter {
    uint32_t id = 0;
    AudioScope scope = AudioScope::Global;
    uint32_t element = 0;
    bool operator==(const AudioParameter&) const = default;
};
struct AudioParameterInfo {
    AudioParameter parameter;
    const char* name = "";
    const char* unit = ""; // "dB", "s", "Hz", "%" or none
    float minimum = 0, maximum = 1, initial = 0;
    bool canRamp = false;
};

// One change of a parameter within a render. To be scheduled on the rendering thread, in the notification before the
// unit's render; it holds for that render alone, and the parameter then keeps the end value.
struct AudioParameterEvent {
    enum Type : uint32_t { Immediate = 1, Ramped = 2 };
    AudioParameter parameter;
    Type type = Ramped;
    uint32_t startOffset = 0, duration = 0; // frames; an immediate event has no duration
    float startValue = 0, endValue = 0;     // an immediate event sets the end value
};

// Parameter numbers. Mixers: a volume for each input and output, 0 to 1 and more.
enum AudioMixerParameter : uint32_t { AudioMixerVolume = 0, AudioMixerEnable = 1 };
// Matrix mixer, volumes by channel: inputs and outputs in their scopes; in the global scope crosspoints at (input <<
// 16) | output and the master at AudioMatrixMaster. All begin at 0. Enabling goes by bus and begins at 1. Bus b of a
// stereo matrix has the channels 2b and 2b + 1.
constexpr uint32_t AudioMatrixMaster = 0xFFFFFFFF;
// 1 is the nominal speed; made for the small corrections between clocks.
enum AudioVarispeedParameter : uint32_t { AudioVarispeedRate = 0 };
enum AudioDynamicsParameter : uint32_t {
    AudioDynamicsThreshold = 0, // dB; above it the level is held back, and never comes out higher than …
    AudioDynamicsHeadRoom = 1,  // dB; … the threshold plus this
    AudioDynamicsExpansionRatio = 2,
    AudioDynamicsExpansionThreshold = 3, // dB; below it levels fall by the ratio
    AudioDynamicsAttackTime = 4,         // s, and the next: until 63 % of a change is done
    AudioDynamicsReleaseTime = 5,
    AudioDynamicsMasterGain = 6, // dB
};
enum AudioDelayParameter : uint32_t {
    AudioDelayWetDryMix = 0,    // %
    AudioDelayTime = 1,         // s, at most 2
    AudioDelayFeedback = 2,     // %
    AudioDelayLowPassCutoff = 3 // Hz
};

// Takes sound at its input buses, does one thing to it, and gives it at its output buses. Units are wired to each other
// and pull: rendering one renders what feeds it. All samples are planar floats.
//
// Everything but `render` belongs to the configuring threads, any of them. A change is complete when the call returns:
// callbacks, units and notifications that it took away no longer run. It waits for a render in progress, never for one
// to come. Called from inside a render it does nothing and answers AudioWrongThread.
class AudioUnit : public std::enable_shared_from_this<AudioUnit> {
public:
    // A unit of no graph. A device unit is an AudioDeviceUnit.
    static std::shared_ptr<AudioUnit> create(AudioUnitKind kind);
    virtual ~AudioUnit();
    AudioUnit(const AudioUnit&) = delete;
    AudioUnit& operator=(const AudioUnit&) = delete;

    AudioUnitKind kind() const { return kind_; }
    AudioUnitType type() const;

    // Buses and their formats, stereo at 48000 Hz unless set; an input that was never set has the format of the output.
    // Only rate and channels are free. In the global scope a format goes to both sides. On an initialised unit changes
    // take effect at once, and its sound starts anew.
    uint32_t busCount(AudioScope scope) const;
    AudioStatus setBusCount(AudioScope scope, uint32_t count);
    AudioStatus format(AudioScope scope, uint32_t bus, AudioStreamDescription& format) const;
    AudioStatus setFormat(AudioScope scope, uint32_t bus, const AudioStreamDescription& format);

    // What feeds an input bus: a callback, or another unit outside any graph (units of a graph are wired there). The
    // later one holds; an empty callback or unit leaves the bus unconnected.
    AudioStatus setInputCallback(uint32_t bus, AudioRenderCallback callback);
    AudioStatus connectInput(uint32_t bus, const std::shared_ptr<AudioUnit>& source, uint32_t sourceBus = 0);

    // Takes all memory that rendering needs. Rendering a unit that is not initialised answers AudioNotInitialized.
    AudioStatus initialize();
    bool isInitialized() const;
    // Only outputs start; on others it is an AudioInvalidProperty.
    virtual AudioStatus start();
    virtual AudioStatus stop();
    virtual bool isRunning() const;

    // From any thread, also while rendering; the next render sees the value as it is. Only a matrix mixer leads its
    // volumes there within that render, so that they don't click.
    AudioStatus setParameter(const AudioParameter& parameter, float value);
    AudioStatus parameter(const AudioParameter& parameter, float& value) const;
    // The parameters of the global scope, for a general view. A matrix mixer lists its master alone.
    std::vector<AudioParameterInfo> parameters() const;
    std::optional<AudioParameterInfo> parameterInfo(const AudioParameter& parameter) const;
    AudioStatus schedule(const AudioParameterEvent& event);
    // Calls the handler on the queue with the present value after each change, also by a ramp or a restored state.
    // Several changes may make one call; the last call has the last value.
    [[nodiscard]] Token observeParameter(const AudioParameter& parameter, const Queue& queue,
                                         std::function<void(float)> handler);

    // A bypassed effect passes its input on unchanged. Other units have no bypass: AudioInvalidProperty.
    AudioStatus setBypass(bool bypass);
    AudioStatus bypass(bool& bypass) const;

    // The parameters in the global scope under their names, as a property list. Unknown entries are ignored when it is
    // restored; the state of another kind of unit is an AudioBadArgument.
    QVariantMap state(const QString& presetName) const;
    AudioStatus restoreState(const QVariantMap& state);

    // The token must not go inside a render.
    [[nodiscard]] Token addRenderNotification(AudioRenderNotification notification);

    // Renders `frames` frames of an output bus into the list, which brings its own memory. One thread at a time for all
    // units that hang together. A matrix renders its inputs once for each sample time and serves all buses from that.
    // `flags` tells afterwards whether it is silence.
    AudioStatus render(uint32_t& flags, const AudioTimeStamp& time, uint32_t bus, uint32_t frames,
                       const AudioBufferList& buffers);

protected:
    friend class AudioGraph;
    friend class AudioRewiring;
    friend class AudioParameterGroup;
    struct Wiring;
    AudioUnit(AudioUnitKind kind, std::shared_ptr<AudioRenderNetwork> network);
    virtual std::unique_ptr<AudioKernel> makeKernel(const AudioKernelSetup& setup);
    // Under the lock: makes the kernel anew if there is one, or in any case.
    AudioStatus remakeKernel(bool always = false);
    bool isFedBy(const AudioUnit* other) const;

    const AudioUnitKind kind_;
    const AudioUnitClass& class_;
    const std::shared_ptr<AudioParameters> parameters_;
    const std::unique_ptr<Wiring> wiring_;
};

// While it lives, renders keep the values that the unit's parameters had before; then they see all new ones at once.
// Keep it for a few statements.
class AudioParameterGroup {
public:
    explicit AudioParameterGroup(AudioUnit& unit);
    ~AudioParameterGroup();
    AudioParameterGroup(const AudioParameterGroup&) = delete;
    AudioParameterGroup& operator=(const AudioParameterGroup&) = delete;

private:
    AudioParameters& parameters_;
};

} // namespace vela
