#pragma once

#include <QByteArray>
#include <QString>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

namespace vela {

// A sender on the network. Both texts together tell it from others; the address has a port.
struct NDISourceRecord {
    QString name, address;
    bool operator==(const NDISourceRecord&) const = default;
};

struct NDITally {
    bool onProgram = false, onPreview = false;
    bool operator==(const NDITally&) const = default;
};

// Frames come from peers: no number in them is to be trusted. Timecodes count 100 ns, and mean what the sender likes.
// Those that were captured may view the runtime's memory, and must go before their receiver.
struct NDIVideoFrame {
    int width = 0, height = 0;
    uint32_t fourCC = 0;
    int frameRateNumerator = 0, frameRateDenominator = 0;
    float aspectRatio = 0;
    int64_t timecode = 0;
    QByteArray data;
    int lineStride = 0;
    std::shared_ptr<const void> memory; // of the data, unless that has its own
};

struct NDIAudioFrame {
    int sampleRate = 0, channelCount = 0, sampleCount = 0;
    int64_t timecode = 0;
    QByteArray data; // floats, one plane for each channel
    int channelStride = 0;
    std::shared_ptr<const void> memory;
};

struct NDIMetadataFrame {
    QByteArray text; // UTF-8
    int64_t timecode = 0;
};

struct NDIConnectionLost {};
struct NDIStatusChange {};

// The first is a time-out.
using NDIFrame =
    std::variant<std::monostate, NDIVideoFrame, NDIAudioFrame, NDIMetadataFrame, NDIConnectionLost, NDIStatusChange>;

enum class NDIBandwidth { Lowest = 0, AudioOnly = 10, Highest = 100 };

struct NDIPTZCommand {
    enum Kind { PanTilt, PanTiltSpeed, Zoom, ZoomSpeed, StorePreset, RecallPreset } kind;
    float first = 0, second = 0; // -1 to 1; of a recall the first is the speed, 0 to 1
    int preset = 0;
    bool operator==(const NDIPTZCommand&) const = default;
};

// What the application needs of an NDI runtime. All is safe from any thread, and only a receiver's `capture` waits. A
// finder, receiver or sender leaves the network when it is destroyed.
class NDIRuntime {
public:
    class Finder {
    public:
        virtual ~Finder() = default;
        virtual std::vector<NDISourceRecord> currentSources() = 0;
    };

    class Receiver {
    public:
        virtual ~Receiver() = default;
        virtual int connectionCount() = 0;
        virtual NDIFrame capture(int timeoutMilliseconds) = 0;
        virtual QString webControl() = 0; // empty when the sender has none
        virtual void setTally(NDITally tally) = 0;
        // What each sender is told when it is connected.
        virtual void setConnectionMetadata(const std::vector<NDIMetadataFrame>& frames) = 0;
        virtual bool isPTZSupported() = 0;
        virtual void steer(const NDIPTZCommand& command) = 0;
    };

    // Frames go out as they are handed over. Their data is needed only during the call.
    class Sender {
    public:
        virtual ~Sender() = default;
        virtual void send(const NDIVideoFrame& frame) = 0;
        virtual void send(const NDIAudioFrame& frame) = 0;
        virtual std::optional<NDITally> changedTally() = 0; // since the last call
        virtual int connectionCount() = 0;
        virtual std::optional<NDIMetadataFrame> capture() = 0;
        // What each receiver is told when it connects.
        virtual void setConnectionMetadata(const std::vector<NDIMetadataFrame>& frames) = 0;
        // Where receivers turn when this sender is gone.
        virtual void setFailover(const std::optional<NDISourceRecord>& source) = 0;
    };

    // The one that is installed; the stand-in if the user default NDIStandInKey asks for it. Null without any.
    static std::shared_ptr<NDIRuntime> shared();
    static void setShared(std::shared_ptr<NDIRuntime> runtime);

    virtual ~NDIRuntime() = default;
    virtual QString version() const = 0;

    // Null when the runtime refuses. Lists are separated by commas; no groups means the public one.
    virtual std::unique_ptr<Finder> makeFinder(bool showsLocalSources, const QString& groups,
                                               const QString& extraAddresses) = 0;
    virtual std::unique_ptr<Receiver> makeReceiver(const NDISourceRecord& source, NDIBandwidth bandwidth) = 0;
    virtual std::unique_ptr<Sender> makeSender(const QString& name, const QString& groups) = 0;
};

inline const QString NDIStandInKey = QStringLiteral("NDIStandIn");

} // namespace vela
