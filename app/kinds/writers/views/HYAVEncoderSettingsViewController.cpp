#include "app/kinds/writers/views/HYAVEncoderSettingsViewController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/writers/encoders/HYAVEncoderSettings.h"

namespace vela {

namespace {

const QString video = QStringLiteral("videoDataSettings."), audio = QStringLiteral("audioDataSettings.");
constexpr double anySize = std::numeric_limits<int>::max(); // the settings know their limits, and tell them

QList<Choice> profileLevels() {
    const std::pair<const char*, const char*> profiles[] = {{"Baseline", "1_3 3_0 3_1 3_2 4_0 4_1 4_2 5_0 5_1 5_2"},
                                                            {"Main", "3_0 3_1 3_2 4_0 4_1 4_2 5_0 5_1 5_2"},
                                                            {"Extended", "5_0"},
                                                            {"High", "3_0 3_1 3_2 4_0 4_1 4_2 5_0 5_1 5_2"}};
    QList<Choice> choices{{"Auto", toVariant(QString())}, {}};
    for (const auto& [profile, levels] : profiles)
        for (const QString& level : (QString(levels) + " AutoLevel").split(' ')) {
            const QString name = QStringLiteral("H264_%1_%2").arg(profile, level);
            choices.append({QString(name).replace('_', ' '), name});
        }
    return choices;
}

QList<Choice> sizeRules() {
    return {{"Same as Video Source", int(HYStreamSettingsVideoSizeTypeSource)},
            {"Half of Video Source", int(HYStreamSettingsVideoSizeTypeHalfSource)},
            {"Same as Program Output", int(HYStreamSettingsVideoSizeTypeProgram)},
            {"Half of Program Output", int(HYStreamSettingsVideoSizeTypeHalfProgram)},
            {"Custom", int(HYStreamSettingsVideoSizeTypeCustom)}};
}

QList<Choice> frameRates() {
    const auto& formats = HYMovieUtilities::sharedUtilities();
    QList<Choice> choices{{"Same as Video Source", 0}, {"Same as Program Output", 1}, {}};
    for (const MediaTime& duration : formats.frameRates)
        choices.append({formats.displayValueForFrameRate(duration), int(1 / duration.seconds() + 1e-9)});
    return choices;
}

bool isH264(uint32_t codec) {
    return codec == HYVideoEncoderSettings::h264;
}

// All but the kinds of ProRes.
bool takesRateAndKeyFrames(uint32_t codec) {
    return codec >> 16 != fourCharCode("apch") >> 16;
}

void showForCodecs(FormRow& row, bool (*fits)(uint32_t)) {
    row.follow(video + "videoCodecType", [&row, fits](const QVariant& codec) { row.setVisible(fits(codec.toUInt())); });
}

void enableFor(FormRow& row, const QString& key, uint32_t wanted) {
    row.follow(key, [&row, wanted](const QVariant& value) { row.setEnabled(value.toUInt() == wanted); });
}

} // namespace

QWidget* HYAVEncoderSettingsViewController::loadView() {
    Form form(this, Form::Style::Embedded);
    addVideoRows(form);
    form.gap();
    addAudioRows(form);
    return form.view();
}

void HYAVEncoderSettingsViewController::addVideoRows(Form& form) const {
    const auto& formats = HYMovieUtilities::sharedUtilities();
    QList<Choice> codecs;
    for (const auto host = delegate.lock(); const uint32_t codec : formats.videoCodecs)
        if (host && host->allowsVideoCodec(codec)) codecs.append({HYVideoEncoderSettings::nameOfCodec(codec), codec});

    form.choiceOf("Video codec:", video + "videoCodecType", codecs);
    showForCodecs(form.choiceOf("Profile:", video + "videoHProfileLevelName", profileLevels()), isH264);
    form.choiceOf("Size:", video + "videoSizeType", sizeRules());
    FormRow& size = form.number({}, video + "videoSizeWidth", 0, anySize, "×");
    size.addNumber(video + "videoSizeHeight", 0, anySize).addUnit("px");
    enableFor(size, video + "videoSizeType", HYStreamSettingsVideoSizeTypeCustom);
    form.choiceOf("Frame rate:", video + "frameRateOption", frameRates());
    showForCodecs(form.number("Data rate:", video + "videoDataRate", 1, 2'000'000, "kBit/s"), takesRateAndKeyFrames);
    if (HYVideoEncoderSettings::isConstantBitRateSupported())
        showForCodecs(form.check("Constant bit rate", video + "constantBitRate"), takesRateAndKeyFrames);
    showForCodecs(form.number("Key frame every:", video + "videoKeyFrameInterval", 1, 3600, "s", "0.##"),
                  takesRateAndKeyFrames);
}

void HYAVEncoderSettingsViewController::addAudioRows(Form& form) const {
    const auto& formats = HYMovieUtilities::sharedUtilities();
    QList<Choice> codecs;
    for (const auto host = delegate.lock(); const uint32_t codec : formats.audioCodecs)
        if (host && host->allowsAudioCodec(codec)) codecs.append({formats.displayValueForAudioCodec(codec), codec});

    form.choiceOf("Audio codec:", audio + "audioCodec", codecs);
    enableFor(form.number("Data rate:", audio + "audioDataRate", 8, 1024, "kBit/s"), audio + "audioCodec",
              HYAudioEncoderSettings::aac);
}

} // namespace vela
