#include "app/kinds/writers/recording/HYRecordSettings.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/core/outputs/providers/HYAudioProvider.h"
#include "app/core/show/Show.h"
#include "app/kinds/writers/encoders/BitRate.h"
#include "libs/mediawriters/NMMOBandwidthEstimator.h"
#include "platform/data/Files.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"

#include <QtEndian>

namespace vela {

namespace {

constexpr double settlingTime = 10; // s

// Older shows have it as four characters, or as their number.
std::optional<uint32_t> olderCodec(const QVariant& stored) {
    if (const auto number = integerValue(stored)) return uint32_t(*number);
    const QByteArray text = stringValue(stored).value_or(QString()).toLatin1();
    return text.size() == 4 ? std::optional(qFromBigEndian<uint32_t>(text.constData())) : std::nullopt;
}

} // namespace

void HYRecordSettings::setup() {
    const auto encoders = make<HYAVEncoderSettings>(HYAVEncoderSettings::Use::Recording);
    encoders->videoDataSettings->videoProvider = videoProvider(); // before it has a way to the undo
    encoders->setDelegate(this);
    streamAdvancedSettings = encoders;
    FileOutputSettings::setup();
    for (const QString& name : {HYDocumentVideoSizeDidChangeNotification, HYDocumentFrameRateDidChangeNotification})
        formatTokens_.push_back(NotificationCenter::shared().observe(
            this, name, context()->document().get(),
            [this](Notification&) { bytesAvailableOnVolume = bytesAvailableOnVolume(); }, Queue::main()));
}

void HYRecordSettings::cleanup() {
    formatTokens_.clear();
    streamAdvancedSettings->cleanup();
    FileOutputSettings::cleanup();
}

const Fields& HYRecordSettings::fields() const {
    static const Fields own = locationAndFilename(
        "Folder path where the recording will be written. Supports tilde expansion.",
        "Filename (without extension) for the recording. Supports filename tokens such as date and show title.");
    return own;
}

// Linear PCM is nothing for an "m4a": many players refuse it, and not every FFmpeg writes it.
QString HYRecordSettings::extension() const {
    const bool isAAC = streamAdvancedSettings->audioDataSettings->audioCodec == HYAudioEncoderSettings::aac;
    return !hasVideo() && isAAC ? "m4a" : "mov";
}

QString HYRecordSettings::defaultRecordLocation() const {
    return pathWithTilde(HYMovieUtilities::defaultRecordLocation().toLocalFile());
}

void HYRecordSettings::roomWasMeasured(int64_t bytes) {
    std::unique_lock lock(mutex_);
    if (const QString measured = measuredFolder(); std::exchange(historyOf_, measured) != measured) history_ = {};
    history_.add(bytes, hostSeconds());
    const int64_t smoothed = history_.bytes();
    lock.unlock();
    bytesAvailableOnVolume = smoothed;
}

void HYRecordSettings::strategyDidChange() {
    validDynamicCheckTime_ = hostSeconds() + settlingTime;
    bytesAvailableOnVolume = bytesAvailableOnVolume(); // whose estimate is another one now
}

MediaTime HYRecordSettings::estimate() const {
    if (!hasVideo()) return {};
    if (estimationStrategy() != Dynamic || hostSeconds() < validDynamicCheckTime_)
        return staticallyEstimatedTimeRemaining();
    std::lock_guard lock(mutex_);
    const auto seconds = history_.secondsLeft();
    return seconds ? MediaTime(*seconds, 1) : MediaTime();
}

MediaTime HYRecordSettings::staticallyEstimatedTimeRemaining() const {
    const QSize size = context()->videoSize();
    const int64_t bytes = bytesAvailableOnVolume;
    const auto video = streamAdvancedSettings()->videoDataSettings();
    const uint32_t codec = video->videoCodecType;
    // Other codecs take what the picture needs.
    const bool keepsRate = QList{0u, fourCharCode("avc1"), fourCharCode("hvc1"), fourCharCode("mp4v")}.contains(codec);
    const int64_t rate = keepsRate && video->videoDataRate() > 0
                             ? bitsPerSecond(video->videoDataRate)
                             : NMMOBandwidthEstimator::videoBitsPerSecondWithCodec(codec, size.width(), size.height(),
                                                                                   context()->frameRate());
    return bytes >= 0 && rate >= 8 ? MediaTime(bytes / (rate / 8), 1) : MediaTime();
}

bool HYRecordSettings::hasAudio() const {
    const auto provider = audioProvider();
    return provider && provider->hasAudio();
}

QString HYRecordSettings::mixName(const QString& programName) const {
    const auto provider = audioProvider();
    if (!provider) return programName;
    if (const auto source = context()->sourceForIdentifier(provider->audioSourceIdentifier)) return source->name();
    const auto mix = provider->mixConfiguration();
    return !mix || mix->isMasterMixConfiguration() ? programName : mix->title();
}

QString HYRecordSettings::summary() const {
    const auto& utilities = HYMovieUtilities::sharedUtilities();
    const auto encoders = streamAdvancedSettings();
    const QString form = QStringLiteral("%1 (%2)");
    QStringList parts;
    if (hasVideo())
        parts << form.arg(fullVideoSourceName(),
                          HYVideoEncoderSettings::nameOfCodec(encoders->videoDataSettings->videoCodecType));
    if (hasAudio())
        parts << form.arg(fullAudioMixName(),
                          utilities.displayValueForAudioCodec(encoders->audioDataSettings->audioCodec));
    return summaryWith(parts);
}

QStringList HYRecordSettings::keyPathsAffecting(const QString& key) const {
    QStringList paths = FileOutputSettings::keyPathsAffecting(key);
    if (key == "ready" || key == "summary") paths << "audioProvider.hasAudio";
    if (key == "summary")
        paths += QStringList{"audioProvider.mixConfiguration.title",
                             "streamAdvancedSettings.videoDataSettings.videoCodecType",
                             "streamAdvancedSettings.audioDataSettings.audioCodec"};
    return paths;
}

QVariantMap HYRecordSettings::dictionaryRepresentation() const {
    QVariantMap dictionary = FileOutputSettings::dictionaryRepresentation();
    dictionary["recordSettings"] = streamAdvancedSettings->dictionaryRepresentation();
    return dictionary;
}

void HYRecordSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    FileOutputSettings::restoreWithDictionary(dictionary);
    const auto encoders = streamAdvancedSettings();
    if (const auto codec = olderCodec(dictionary["videoCodec"])) encoders->videoDataSettings->videoCodecType = *codec;
    if (const auto codec = olderCodec(dictionary["audioCodec"])) encoders->audioDataSettings->audioCodec = *codec;
    if (const auto stored = mapValue(dictionary["recordSettings"])) encoders->restoreWithDictionary(*stored);
    if (const auto selection = stringValue(dictionary["videoSelection"])) restoreVideoSelection(*selection);
}

void HYRecordSettings::restoreVideoSelection(const QString& selection) {
    const auto provider = videoProvider();
    if (!provider) return;
    if (selection == "HYRecordSettingsVideoSelectionProgramOut")
        provider->updateProviderType(HYVideoProviderKind::ProgramOut);
    else if (selection == "HYRecordSettingsVideoSelectionNone")
        provider->updateProviderType(HYVideoProviderKind::None);
    else
        provider->selectVideoSourceWithIdentifier(selection);
}

} // namespace vela
