#include "app/kinds/writers/encoders/HYVideoEncoderSettings.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/core/outputs/dispatch/HYOutputDispatcher.h"
#include "app/kinds/writers/encoders/BitRate.h"
#include "platform/data/SystemVersion.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"

namespace vela {

namespace {

// Older records have the type for sizes that were typed.
const QString halvesSourceKey = QStringLiteral("videoSizeHalvesSource");

const HYMovieUtilities& utilities() {
    return HYMovieUtilities::sharedUtilities();
}

QSize halfOf(QSize size) {
    return {size.width() / 2, size.height() / 2};
}

Result<void> validateLength(QVariant& value, const QString& domain, const QString& side, int least, int most) {
    const auto proposed = integerValue(value);
    if (!proposed || (*proposed >= least && *proposed <= most)) return {};
    const bool isHigh = *proposed > most;
    value = isHigh ? most : least;
    return Error::describing(
        domain, 50,
        QStringLiteral("The entered video size %1 value: %2 is to %3.")
            .arg(side, QString::number(*proposed), isHigh ? "high" : "low"),
        QStringLiteral("Please provide a value which is %1 document %2 (%3 or change the document %2.")
            .arg(isHigh ? "lower than the maximum" : "greater than the minimum", side, value.toString()));
}

} // namespace

const Fields& HYVideoEncoderSettings::fields() const {
    static const QString dimensions = undoName("Dimensions", "Change Video Dimensions");
    static const Fields own{
        {.key = "videoDataRate", .undoName = undoName("VideoDataRate", "Change Video Data Rate")},
        {.key = "videoKeyFrameInterval", .undoName = undoName("VideoKeyFrameInterval", "Change Keyframe Interval")},
        {.key = "videoHProfileLevelName",
         .storedKey = "videoHProfileLevel",
         .undoName = undoName("VideoProfileLevel", "Change Profile Level")},
        {.key = "videoCodecType", .isUndoable = false},
        {.key = "videoSizeType", .undoName = undoName("VideoSize", "Change Video Size")},
        {.key = "frameRateOption",
         .storedKey = "videoFrameRateOption",
         .undoName = undoName("VideoFrameRate", "Change Frame Rate")},
        {.key = "videoSizeWidth",
         .min = utilities().minWidth,
         .max = utilities().maxWidth,
         .storedKey = "width",
         .undoName = dimensions},
        {.key = "videoSizeHeight",
         .min = utilities().minHeight,
         .max = utilities().maxHeight,
         .storedKey = "height",
         .undoName = dimensions},
        {.key = "constantBitRate", .undoName = undoName("VideoConstantBitRate", "Change Constant Bit Rate")}};
    return own;
}

void HYVideoEncoderSettings::setup() {
    if (const auto stored = std::exchange(stored_, std::nullopt))
        restoreWithDictionary(*stored);
    else
        restorePropertyValuesToDefaultValues();
    addKVOObservers();
    for (const QString& name :
         {HYVideoProviderSettingsChangedNotification, HYOutputDestinationContextDidChangeNotification})
        sizeTokens_.push_back(NotificationCenter::shared().observe(
            this, name, nullptr,
            [this](Notification& told) {
                if (told.sender != videoProvider() && told.sender != context()) return;
                const bool wasObserved = isKVORegistered(); // what follows by itself is no step of undo
                removeKVOObservers();
                updateStreamingSize();
                if (wasObserved) addKVOObservers();
            },
            dispatch_async_to_main_if_needed));
}

void HYVideoEncoderSettings::setDelegate(const HYOutputDestinationContextProvider* delegate) {
    HYStreamContextProvider::setDelegate(delegate);
    updateStreamingSize();
}

bool HYVideoEncoderSettings::isConstantBitRateSupported() {
    return systemVersion().major >= 13;
}

QString HYVideoEncoderSettings::nameOfCodec(uint32_t codec) {
    return codec == fourCharCode("mp4v") ? QStringLiteral("MPEG-4") : utilities().displayValueForVideoCodec(codec);
}

int HYVideoEncoderSettings::minVideoSizeWidth() const {
    return utilities().minWidth;
}

int HYVideoEncoderSettings::minVideoSizeHeight() const {
    return utilities().minHeight;
}

QSize HYVideoEncoderSettings::showSize() const {
    const auto found = context();
    return found ? found->videoSize() : QSize(0, 0);
}

QSize HYVideoEncoderSettings::maxVideoSize() const {
    return context() ? showSize() : QSize(utilities().maxWidth, utilities().maxHeight);
}

Result<void> HYVideoEncoderSettings::validateValueForKey(const QString& key, QVariant& value) {
    if (key == "videoSizeWidth")
        return validateLength(value, "Streaming-VideoSizeWidth", "width", minVideoSizeWidth(), maxVideoSizeWidth());
    if (key == "videoSizeHeight")
        return validateLength(value, "Streaming-VideoSizeHeight", "height", minVideoSizeHeight(), maxVideoSizeHeight());
    return HYStreamContextProvider::validateValueForKey(key, value);
}

QSize HYVideoEncoderSettings::sizeByRule() const {
    const auto provider = videoProvider();
    const QSize source = provider ? provider->videoSize() : QSize();
    switch (videoSizeType()) {
    case HYStreamSettingsVideoSizeTypeSource:
        return source;
    case HYStreamSettingsVideoSizeTypeHalfSource:
        return halfOf(source);
    case HYStreamSettingsVideoSizeTypeProgram:
        return showSize();
    case HYStreamSettingsVideoSizeTypeHalfProgram:
        return halfOf(showSize());
    default:
        return {};
    }
}

void HYVideoEncoderSettings::updateStreamingSize() {
    const QSize size = sizeByRule();
    if (size.isEmpty()) return;
    videoSizeWidth = size.width();
    videoSizeHeight = size.height();
}

QSize HYVideoEncoderSettings::encodedSize() const {
    if (const QSize size = sizeByRule(); !size.isEmpty()) return size;
    const QSize show = showSize();
    return {videoSizeWidth() > 0 ? videoSizeWidth() : show.width(),
            videoSizeHeight() > 0 ? videoSizeHeight() : show.height()};
}

void HYVideoEncoderSettings::configureWriter(NMMOWriter& writer, uint32_t defaultCodec) const {
    const uint32_t codec = videoCodecType() ? videoCodecType() : defaultCodec;
    writer.setVideoFormatDescription(
        std::make_shared<FormatDescription>(FormatDescription{.subtype = codec, .dimensions = encodedSize()}));

    VideoEncoderSettings compression;
    const bool isConstant = constantBitRate() && isConstantBitRateSupported();
    (isConstant ? compression.constantBitRate : compression.averageBitRate) = bitsPerSecond(videoDataRate);
    compression.maxKeyFrameIntervalDuration = std::max(1.0, videoKeyFrameInterval());
    if (const auto found = context()) {
        const auto rateWith = [&](unsigned option) {
            return 1 / HYOutputDispatcher::frameDurationFor(option, *found, videoProvider).seconds();
        };
        compression.expectedFrameRate = rateWith(frameRateOption);
        // A screen on which somebody types now may show a film later.
        if (frameRateOption() == HYOutputDispatcher::AsTheyCome)
            compression.expectedFrameRate =
                std::max(compression.expectedFrameRate, rateWith(HYOutputDispatcher::AsTheShow));
    }
    if (codec == h264) compression.profileLevel = videoHProfileLevelName;
    writer.setVideoEncoderSettings(compression);
}

QVariantMap HYVideoEncoderSettings::dictionaryRepresentation() const {
    const QString codecName = utilities().displayValueForVideoCodec(videoCodecType);
    QVariantMap dictionary{{"videoCodec", codecName.isNull() ? QStringLiteral("") : codecName}};
    fields().save(*this, dictionary);
    if (videoHProfileLevelName().isEmpty()) dictionary.remove("videoHProfileLevel");
    if (videoSizeType() == HYStreamSettingsVideoSizeTypeHalfSource) dictionary[halvesSourceKey] = true;
    return dictionary;
}

void HYVideoEncoderSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    if (const auto name = stringValue(dictionary["videoCodec"]))
        videoCodecType = utilities().videoCodecTypeForDisplayName(*name);
    QVariantMap stored = dictionary;
    if (integerValue(dictionary["videoSizeType"]) == HYStreamSettingsVideoSizeTypeHalfSource &&
        !boolValue(dictionary[halvesSourceKey]).value_or(false))
        stored["videoSizeType"] = int(HYStreamSettingsVideoSizeTypeCustom);
    if (!isNumber(dictionary["videoFrameRateOption"])) stored["videoFrameRateOption"] = 0;
    fields().restore(*this, stored);
}

void HYVideoEncoderSettings::restorePropertyValuesToDefaultValues() {
    videoDataRate = 2500;
    videoKeyFrameInterval = 2;
    videoHProfileLevelName = QString();
    videoCodecType = h264;
    videoSizeWidth = maxVideoSizeWidth();
    videoSizeHeight = maxVideoSizeHeight();
    constantBitRate = false;
}

} // namespace vela
