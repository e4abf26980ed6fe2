#pragma once

#include "platform/object/Object.h"
#include "platform/vendors/decklink/DeckLinkFormats.h"

namespace vela {

class DeckLinkDevice;

// What a card, or one channel of a larger one, is and can do.
struct DeckLinkCard {
    int64_t persistantID = 0;  // stays with the card; 0 when it has none
    int32_t topologicalID = 0; // its place in this machine, from 1 on
    QString modelName, displayName;
    QStringList captureVideoConnections, captureAudioConnections, playbackKeyingModes;
    QList<FormatRef> captureVideoFormatDescriptions, captureAudioFormatDescriptions;
    QList<FormatRef> playbackVideoFormatDescriptions, playbackAudioFormatDescriptions;
    bool synchronizeToCaptureGroupSupported = false;
};

struct DeckLinkCaptureSettings {
    QString videoConnection, audioConnection;
    FormatRef videoFormat, audioFormat;
    std::optional<int> captureGroupID;
    bool operator==(const DeckLinkCaptureSettings&) const = default;
};

struct DeckLinkPlaybackSettings {
    FormatRef videoFormat, audioFormat; // the second may be null
    QString keyingMode = DeckLinkKeyingModeNone;
    double keyingAlpha = 1;
    // Only a keyer has use for alpha.
    PixelFormat pixelFormat() const {
        return keyingMode == DeckLinkKeyingModeNone ? PixelFormat::UYVY : PixelFormat::BGRA;
    }
};

// A running input. When it is gone, no more samples come.
class DeckLinkInput {
public:
    // On threads of the driver, stamped with the host time. Pictures come only while there is a signal.
    using Receiver = std::function<void(std::shared_ptr<SampleBuffer>)>;
    virtual ~DeckLinkInput() = default;
    virtual Error failure() = 0; // empty while it works
};

// A running output, for one thread at a time. Its times count from its opening, at the pace of the host's clock: the
// driver makes up for the card's own. Ending it waits until what was scheduled has been played.
class DeckLinkOutput {
public:
    virtual ~DeckLinkOutput() = default;
    virtual double now() const = 0; // seconds
    // A picture or sound in the format of the settings. Never waits. A picture stays until the next is due.
    virtual void schedule(const SampleBufferRef& sample) = 0;
    virtual Error failure() = 0; // empty while it works
};

// The way to the cards of this machine. Safe from any thread, but its calls may take their time.
class DeckLinkDriver : public std::enable_shared_from_this<DeckLinkDriver> {
public:
    virtual ~DeckLinkDriver() = default;
    // Null when there is none; `unavailableReason` then tells the user why, and is empty otherwise.
    static std::shared_ptr<DeckLinkDriver> shared();
    static QString unavailableReason();
    // For tests. After null the machine's own counts again.
    static void setShared(std::shared_ptr<DeckLinkDriver> driver);

    // "current" from a driver that does not tell.
    virtual QString APIVersion() const = 0;
    // The cards that are there now. Each is the same object for as long as it stays and somebody holds it.
    QList<Ref<DeckLinkDevice>> devices();

    virtual Result<std::unique_ptr<DeckLinkInput>>
    openInput(const DeckLinkCard& card, const DeckLinkCaptureSettings& settings, DeckLinkInput::Receiver receiver) = 0;
    virtual Result<std::unique_ptr<DeckLinkOutput>> openOutput(const DeckLinkCard& card,
                                                               const DeckLinkPlaybackSettings& settings) = 0;

protected:
    virtual QList<DeckLinkCard> cards() = 0;

private:
    std::mutex devicesMutex_;
    std::map<std::pair<int64_t, int32_t>, Weak<DeckLinkDevice>> devices_;
};

Error deckLinkError(const QString& description);

} // namespace vela
