#include "app/base/files/HYMovieUtilities.h"
#include "app/base/files/HYTimeCodeFormatter.h"

#include <QLocale>
#include <gtest/gtest.h>

using namespace vela;

namespace {

struct Utilities : testing::Test {
    Utilities() { QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates)); }
    ~Utilities() override { QLocale::setDefault(QLocale::system()); }
    const HYMovieUtilities& movies = HYMovieUtilities::sharedUtilities();
};

} // namespace

TEST_F(Utilities, WritesValuesForTheUser) {
    const std::pair<QString, QString> cases[] = {
        {movies.displayValueForSize({1920, 1080}), "1920\u00a0×\u00a01080"},
        {movies.displayValueForAspectRatio(1.777), "16:9"},
        {movies.displayValueForAspectRatio(1.79), QString()},
        {movies.displayValueForPixelAspectRatio({16, 9}), "16:9"},
        {movies.displayValueForPixelAspectRatio({10, 11}), "10:11 (NTSC)"},
        {movies.displayValueForTimeInterval(3725.9), "01:02:05"},
        {movies.displayValueForDuration({90000, 1}), "01:00:00"},
        {movies.displayValueForDuration({-1, 1}), "23:59:59"},
        {movies.displayValueForEstimatedDuration({59, 1}), "< 1 minute"},
        {movies.displayValueForEstimatedDuration({3600, 1}), "~ 60 minutes"},
        {movies.displayValueForEstimatedDuration({125 * 60, 1}), "~ 2h 5m"},
        {movies.displayValueForFrameRate({1001, 30000}), "29.97"},
        {movies.displayValueForFrameRate({1, 25}), "25"},
        {movies.displayValueForFrameRate(MediaTime::positiveInfinity()), "+∞"},
        {movies.displayValueForFrameRate({0, 1}), "+∞"},
        {movies.displayValueForFrameRate({}), "Invalid"},
        {movies.displayValueForAudioSampleRate(48000), "48,000"},
        {movies.displayValueForBitrate(1000), "1,000 bit/s"},
        {movies.displayValueForBitrate(1001), "1 Kbit/s"},
        {movies.displayValueForBitrate(2'500'000), "2.5 Mbit/s"},
        {movies.displayValueForBitrate(1'000'000), "1,000 Kbit/s"},
        {movies.displayValueForFileSize(0), "Zero KB"},
        {movies.displayValueForFileSize(999), "999 bytes"},
        {movies.displayValueForFileSize(999'999), "1 MB"},
        {movies.displayValueForFileSize(12'345'678'901), "12.35 GB"},
        {movies.displayValueForMemorySize(1536 * 1024), "1.5 MB"},
        {movies.displayValueForAVFrameRateRange({1, 60}, {1, 15}), "15 - 60"},
        {movies.displayValueForVideoCodec(fourCharCode("mp4v")), QString()},
    };
    for (auto& [text, expected] : cases) EXPECT_EQ(text, expected);
    EXPECT_EQ(movies.audioCodecTypeForDisplayName("AAC"), fourCharCode("aac "));
    EXPECT_EQ(movies.audioCodecTypeForDisplayName("Passthrough"), fourCharCode("nhyp"));
    EXPECT_EQ(movies.audioCodecTypeForDisplayName("Other"), 0u);
}

TEST_F(Utilities, OffersPresetsAndCodecs) {
    ASSERT_FALSE(movies.videoDimensions.isEmpty());
    EXPECT_TRUE(movies.videoDimensions.last().toMap().value("editable").toBool());
    for (const QVariant& preset : movies.videoDimensions) {
        EXPECT_TRUE(movies.validateWidth(preset.toMap().value("width").toInt()));
        EXPECT_TRUE(movies.validateHeight(preset.toMap().value("height").toInt()));
    }
    EXPECT_EQ(movies.videoCodecs.front(), fourCharCode("ap4h"));
    EXPECT_EQ(movies.roundUpBandwidth(0.5), 1);
    EXPECT_EQ(movies.roundUpBandwidth(1.5), 100'000);
    EXPECT_EQ(movies.roundUpBandwidth(100'000), 100'000);
    EXPECT_EQ(movies.roundUpBandwidth(100'001), 200'000);
    EXPECT_FALSE(movies.validateFrameRate({-1, 25}));
    EXPECT_TRUE(movies.validateFrameRate({1001, 30000}));
}

TEST_F(Utilities, FindsTheBestCaptureFormat) {
    auto best = [](QSizeF size, std::vector<QSize> sizes) {
        std::vector<FormatDescription> formats;
        for (QSize each : sizes) formats.emplace_back().dimensions = each;
        return HYMovieUtilities::bestVideoFormatMatchForVideoSize(size, formats);
    };
    EXPECT_EQ(best({1920, 1080}, {{1280, 720}, {3840, 2160}, {1920, 1080}}), 2);
    EXPECT_EQ(best({1920, 1200}, {{1280, 720}, {1920, 1080}}), 1);
    EXPECT_EQ(best({1280, 720}, {{0, 0}, {640, 480}, {1920, 1080}}), 2);
    EXPECT_EQ(best({0, 720}, {{1280, 720}}), -1);
    EXPECT_EQ(best({1280, 720}, {}), 0);
}

TEST(HYTimeCodeFormatter, WritesAndReadsTimeCodes) {
    using Format = HYTimeCodeFormatter::SubSecondsFormat;
    const auto none = std::nullopt;
    const struct {
        Format format;
        uint64_t rate;
        const char* text;
        std::optional<qint64> count;
        bool isWritten;
    } cases[] = {
        {Format::Frames, 30, "00:00:00:00", 0, true},
        {Format::Frames, 30, "00:00:03:05", 95, true},
        {Format::Frames, 30, "01:00:00:00", 108000, true},
        {Format::Milliseconds, 30, "01:02:03.004", 3723004, true},
        {Format::Frames, 30, "1:2:3:04", 111694, false},
        {Format::Frames, 30, "01.02.03.04", 111694, false},
        {Format::Frames, 30, "1:2:3:4", none, false},
        {Format::Frames, 30, "150", 150, false},
        {Format::Frames, 30, "00:00:01:35", 65, false},
        {Format::Frames, 30, "00:60:00:00", none, false},
        {Format::Frames, 30, "100:00:00:00", none, false},
        {Format::Milliseconds, 30, "00:00:01.5", 1500, false},
        {Format::Milliseconds, 30, "0:20", 20000, false},
        {Format::Milliseconds, 30, "1:02:03.25", 3723250, false},
        {Format::Milliseconds, 30, "90", 90000, false},
        {Format::Milliseconds, 30, ".5", 500, false},
        {Format::Milliseconds, 30, "0:90", none, false},
        // Rates that need a third digit.
        {Format::Frames, 120, "00:00:01:119", 239, true},
        {Format::Frames, 240, "00:00:00:007", 7, true},
        {Format::Frames, 100, "00:00:01:99", 199, true},
    };
    for (auto& [format, rate, text, count, isWritten] : cases) {
        SCOPED_TRACE(text);
        HYTimeCodeFormatter formatter;
        formatter.subSecondsFormat = format;
        formatter.frameRate = rate;
        auto value = formatter.valueForString(QString::fromLatin1(text));
        ASSERT_EQ(value.has_value(), count.has_value());
        if (!count) continue;
        EXPECT_EQ(value->toLongLong(), *count);
        EXPECT_EQ(formatter.stringForValue(*count) == text, isWritten) << qPrintable(formatter.stringForValue(*count));
    }
    HYTimeCodeFormatter formatter;
    EXPECT_EQ(formatter.stringForValue(-95), "-00:00:03:05");
    EXPECT_TRUE(formatter.stringForValue("text").isNull());
    formatter.maxFrames = 300;
    EXPECT_EQ(formatter.valueForString("00:00:20:00")->toInt(), 300);
    EXPECT_EQ(formatter.valueForString("99999999999999999999999")->toInt(), 300);
}

TEST(HYTimeCodeFormatter, RefusesWhatCannotBecomeATimeCode) {
    HYTimeCodeFormatter frames, milliseconds;
    milliseconds.subSecondsFormat = HYTimeCodeFormatter::SubSecondsFormat::Milliseconds;
    auto accepts = [](const HYTimeCodeFormatter& formatter, QString text) {
        int cursor = 0;
        return formatter.isPartialStringValid(text, cursor);
    };
    EXPECT_TRUE(accepts(frames, "00:0"));
    EXPECT_TRUE(accepts(frames, "00:00:"));
    EXPECT_FALSE(accepts(frames, "00:00:00:000"));
    EXPECT_TRUE(accepts(milliseconds, "00:00:00.000"));
    EXPECT_FALSE(accepts(milliseconds, "00:00:00:000"));
    EXPECT_FALSE(accepts(frames, "0a"));
    QString typed = "1,5";
    int cursor = 3;
    EXPECT_TRUE(milliseconds.isPartialStringValid(typed, cursor));
    EXPECT_EQ(typed, "1.5");
}
