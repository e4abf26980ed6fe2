#pragma once

#include "app/kinds/writers/encoders/HYAudioEncoderSettings.h"
#include "app/kinds/writers/encoders/HYVideoEncoderSettings.h"

namespace vela {

// How an output encodes pictures and sound, saved as one flat dictionary. The two halves are always there and have
// its context. The defaults and a restore replace them, and hand on the video provider.
//
// What is neither restored nor set to the defaults is new: its data rates suit the show, and follow the show's format
// until the user sets them.
class HYAVEncoderSettings : public HYStreamContextProvider {
public:
    enum class Use { Streaming, Recording };
    explicit HYAVEncoderSettings(Use use = Use::Streaming) : use_(use) {}
    void setDelegate(const HYOutputDestinationContextProvider* delegate) override;
    // Withdraws what the halves have left to be undone.
    void cleanup();

    Property<Ref<HYVideoEncoderSettings>> videoDataSettings{this, "videoDataSettings"};
    Property<Ref<HYAudioEncoderSettings>> audioDataSettings{this, "audioDataSettings"};
    Computed<QString> advancedStreamSettingsDescription{
        this,
        "advancedStreamSettingsDescription",
        {"videoDataSettings.videoCodecType", "videoDataSettings.videoDataRate", "videoDataSettings.videoSizeWidth",
         "videoDataSettings.videoSizeHeight", "videoDataSettings.constantBitRate", "audioDataSettings.audioCodec",
         "audioDataSettings.audioDataRate"},
        [this] { return summary(); }};

    void addKVOObservers() override;
    void removeKVOObservers() override;
    QVariantMap dictionaryRepresentation() const override;
    // What is missing takes its first value.
    void restoreWithDictionary(const QVariantMap& dictionary) override { replaceHalves(dictionary); }
    void restorePropertyValuesToDefaultValues() override { replaceHalves(std::nullopt); }

    // In kbit/s, for H.264.
    static int videoDataRateFor(Use use, QSize size, double frameRate);

protected:
    void setup() override;

private:
    void replaceHalves(const std::optional<QVariantMap>& stored);
    void chooseDataRates();
    QString summary() const;

    const Use use_;
    bool isNew_ = false;
    int chosenVideoDataRate_ = 0; // kbit/s; 0 before the first choice
    std::vector<Token> formatTokens_;
};

} // namespace vela
