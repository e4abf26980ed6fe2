#pragma once

#include "platform/frames/SampleBuffer.h"

#include <QMap>
#include <QUrl>
#include <QVariantList>
#include <vector>

namespace vela {

// The formats of pictures and sound that the whole application offers, their limits and defaults, and how sizes, rates,
// codecs and amounts are written for the user. Read once at the first use; safe from any thread.
//
// Frame rates are the duration of one frame. Texts are null for what has no name.
class HYMovieUtilities {
public:
    static const HYMovieUtilities& sharedUtilities();
    // The user's folder for films.
    static QUrl defaultRecordLocation();

    const int minWidth = 10, minHeight = 10, maxWidth = 7680, maxHeight = 7680;
    const int defaultWidth = 1280, defaultHeight = 720;
    const QVariantList videoDimensions; // presets: "width", "height", "name", "editable", "separatorFollows"
    const std::vector<MediaTime> frameRates;
    const MediaTime defaultFrameRate;        // as television in the user's country has it
    const std::vector<uint32_t> videoCodecs; // those that can be encoded here
    const uint32_t defaultVideoCodec = fourCharCode("apcn");
    const std::vector<double> audioSampleRates{44100, 48000};
    const double defaultAudioSampleRate = 48000;
    const int defaultChannelCount = 2;
    const std::vector<uint32_t> audioCodecs{fourCharCode("lpcm"), fourCharCode("aac ")};
    const uint32_t defaultAudioCodec = fourCharCode("lpcm");
    const std::vector<QSize> pixelAspectRatios;
    const QUrl recordLocation;
    const QMap<uint32_t, QString> videoCodecTranslation, audioCodecTranslation;

    bool validateWidth(int64_t width) const { return width >= minWidth && width <= maxWidth; }
    bool validateHeight(int64_t height) const { return height >= minHeight && height <= maxHeight; }
    bool validateFrameRate(const MediaTime& duration) const;
    bool validateAudioSampleRate(double rate) const { return rate > 0; }
    // To the next 100 kbit/s, at least 1.
    double roundUpBandwidth(double bitsPerSecond) const;

    QString displayValueForSize(const QSizeF& size) const;
    QString displayValueForVideoDimensions(const QSize& size) const;
    QString displayValueForAspectRatio(double ratio) const;
    QString displayValueForPixelAspectRatio(const QSize& ratio) const;
    QString displayValueForDuration(const MediaTime& duration) const; // hours begin anew after a day
    QString displayValueForEstimatedDuration(const MediaTime& duration) const;
    QString displayValueForTimeInterval(double seconds) const;
    QString displayValueForFrameRate(const MediaTime& duration) const;
    QString displayValueForAudioSampleRate(double rate) const;
    QString displayValueForFileSize(int64_t bytes) const;   // in powers of 1000
    QString displayValueForMemorySize(int64_t bytes) const; // in powers of 1024
    QString displayValueForBitrate(int64_t bitsPerSecond) const;
    QString displayValueForVideoCodec(uint32_t codec) const { return videoCodecTranslation.value(codec); }
    QString displayValueForAudioCodec(uint32_t codec) const { return audioCodecTranslation.value(codec); }
    uint32_t videoCodecTypeForDisplayName(const QString& name) const { return videoCodecTranslation.key(name); }
    // "AAC" is the plain kind.
    uint32_t audioCodecTypeForDisplayName(const QString& name) const;
    QString displayValueForFormatDescription(const FormatDescription& format) const;

    // For the formats of capture devices.
    QString displayValueForAVCaptureDeviceFormat(const FormatDescription& format) const;
    QString displayValueForAVFrameRateRange(const MediaTime& minFrameDuration, const MediaTime& maxFrameDuration) const;
    // The index of the format that suits the size best: its own size, else nearly its proportions and then the nearest
    // size. -1 without a size.
    static int bestVideoFormatMatchForVideoSize(const QSizeF& size, const std::vector<FormatDescription>& formats);

private:
    HYMovieUtilities();
};

} // namespace vela
