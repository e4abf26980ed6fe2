#pragma once

#include "platform/frames/SampleBuffer.h"

#include <span>

namespace vela {

using FormatRef = std::shared_ptr<const FormatDescription>;

// One of the video standards that cards know.
struct DeckLinkMode {
    const char* name;
    const char* pluginName; // what GStreamer calls it
    QSize size;
    MediaTime frameDuration; // of both fields
    int fieldCount = 1;
    QSize pixelAspect{1, 1};

    static std::span<const DeckLinkMode> all();
    // Null for a format that no card gave.
    static const DeckLinkMode* of(const FormatDescription& format);
    FormatRef format() const; // '2vuy'
};

constexpr int DeckLinkSampleRate = 48000;
// Interleaved integers of 16 and 32 bits, with 2, 8 and 16 channels as far as the card has them.
QList<FormatRef> deckLinkAudioFormats(int maximumChannels);

// The duration of a frame; none for sound.
std::optional<MediaTime> deckLinkFrameRate(const FormatDescription& format);
// For people; `fallback` without a format or a name.
QString formatName(const FormatRef& format, const QString& fallback = QStringLiteral("Unknown"));

inline const QString DeckLinkKeyingModeNone = QStringLiteral("None");
inline const QString DeckLinkKeyingModeInternal = QStringLiteral("Internal"); // over the card's own input
inline const QString DeckLinkKeyingModeExternal = QStringLiteral("External"); // key and fill on two outputs

} // namespace vela
