#include "platform/vendors/decklink/DeckLinkFormats.h"

namespace vela {

std::span<const DeckLinkMode> DeckLinkMode::all() {
    constexpr QSize hd720(1280, 720), hd(1920, 1080), uhd(3840, 2160);
    static constexpr DeckLinkMode modes[] = {
        {"1080p30", "1080p30", hd, {1, 30}},
        {"1080p29.97", "1080p2997", hd, {1001, 30000}},
        {"1080p25", "1080p25", hd, {1, 25}},
        {"1080p24", "1080p24", hd, {1, 24}},
        {"1080p23.98", "1080p2398", hd, {1001, 24000}},
        {"1080p60", "1080p60", hd, {1, 60}},
        {"1080p59.94", "1080p5994", hd, {1001, 60000}},
        {"1080p50", "1080p50", hd, {1, 50}},
        {"1080i60", "1080i60", hd, {1, 30}, 2},
        {"1080i59.94", "1080i5994", hd, {1001, 30000}, 2},
        {"1080i50", "1080i50", hd, {1, 25}, 2},
        {"720p60", "720p60", hd720, {1, 60}},
        {"720p59.94", "720p5994", hd720, {1001, 60000}},
        {"720p50", "720p50", hd720, {1, 50}},
        {"2160p30", "2160p30", uhd, {1, 30}},
        {"2160p29.97", "2160p2997", uhd, {1001, 30000}},
        {"2160p25", "2160p25", uhd, {1, 25}},
        {"2160p24", "2160p24", uhd, {1, 24}},
        {"2160p23.98", "2160p2398", uhd, {1001, 24000}},
        {"2160p60", "2160p60", uhd, {1, 60}},
        {"2160p59.94", "2160p5994", uhd, {1001, 60000}},
        {"2160p50", "2160p50", uhd, {1, 50}},
        {"NTSC", "ntsc", {720, 486}, {1001, 30000}, 2, {10, 11}},
        {"PAL", "pal", {720, 576}, {1, 25}, 2, {12, 11}},
    };
    return modes;
}

const DeckLinkMode* DeckLinkMode::of(const FormatDescription& format) {
    const QString name = format.extensions.value("FormatName").toString();
    for (const DeckLinkMode& mode : all())
        if (name == QLatin1String(mode.name)) return &mode;
    return nullptr;
}

FormatRef DeckLinkMode::format() const {
    return std::make_shared<FormatDescription>(FormatDescription{
        .subtype = uint32_t(PixelFormat::UYVY),
        .dimensions = size,
        .extensions = {
            {"FormatName", QString::fromLatin1(name)}, {"FieldCount", fieldCount}, {"PixelAspect", pixelAspect}}});
}

QList<FormatRef> deckLinkAudioFormats(int maximumChannels) {
    QList<FormatRef> formats;
    for (const int channels : {2, 8, 16}) {
        if (channels > maximumChannels) break;
        for (const int bits : {16, 32}) {
            const auto sound = AudioStreamDescription::interleaved(DeckLinkSampleRate, channels, bits);
            const QString name = QStringLiteral("48 kHz, %1 bit, %2 channels").arg(bits).arg(channels);
            formats.append(
                std::make_shared<FormatDescription>(FormatDescription{.mediaType = MediaType::Audio,
                                                                      .subtype = sound.formatId,
                                                                      .audio = sound,
                                                                      .extensions = {{"FormatName", name}}}));
        }
    }
    return formats;
}

std::optional<MediaTime> deckLinkFrameRate(const FormatDescription& format) {
    const DeckLinkMode* mode = DeckLinkMode::of(format);
    return mode ? std::optional(mode->frameDuration) : std::nullopt;
}

QString formatName(const FormatRef& format, const QString& fallback) {
    return format ? format->extensions.value("FormatName", fallback).toString() : fallback;
}

} // namespace vela
