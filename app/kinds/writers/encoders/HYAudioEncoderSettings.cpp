#include "app/kinds/writers/encoders/HYAudioEncoderSettings.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/kinds/writers/encoders/BitRate.h"
#include "libs/mediawriters/NMMOWriter.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

constexpr uint32_t stereoLayout = 0x650002;

} // namespace

const Fields& HYAudioEncoderSettings::fields() const {
    static const Fields own{{.key = "audioDataRate", .undoName = undoName("AudioDataRate", "Change Audio Data Rate")},
                            {.key = "audioCodec", .storedKey = "audioCodecType", .isUndoable = false}};
    return own;
}

void HYAudioEncoderSettings::configureWriter(NMMOWriter& writer, uint32_t codec) const {
    if (!codec) codec = audioCodec() ? audioCodec() : HYMovieUtilities::sharedUtilities().defaultAudioCodec;
    const auto found = context();
    const auto engine = found ? found->audioEngine() : nullptr;
    const auto mixed = engine ? engine->streamBasicDescription() : AudioStreamDescription();
    const AudioStreamDescription coded{.sampleRate = mixed.sampleRate, .formatId = codec, .channelsPerFrame = 2};
    writer.setAudioFormatDescription(
        std::make_shared<FormatDescription>(FormatDescription{.mediaType = MediaType::Audio,
                                                              .subtype = codec,
                                                              .audio = codec == linearPCM ? mixed : coded,
                                                              .channelLayout = stereoLayout}));
    writer.setAudioEncoderSettings({bitsPerSecond(audioDataRate)});
}

QVariantMap HYAudioEncoderSettings::dictionaryRepresentation() const {
    QVariantMap dictionary;
    fields().save(*this, dictionary);
    const QString codecName = HYMovieUtilities::sharedUtilities().displayValueForAudioCodec(audioCodec);
    if (!codecName.isEmpty()) dictionary["audioCodec"] = codecName;
    return dictionary;
}

void HYAudioEncoderSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    if (const auto name = stringValue(dictionary["audioCodec"]))
        audioCodec = HYMovieUtilities::sharedUtilities().audioCodecTypeForDisplayName(*name);
    fields().restore(*this, dictionary);
}

void HYAudioEncoderSettings::restorePropertyValuesToDefaultValues() {
    audioDataRate = 64;
    audioCodec = aac;
}

} // namespace vela
