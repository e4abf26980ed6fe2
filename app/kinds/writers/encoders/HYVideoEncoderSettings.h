#pragma once

#include "app/core/outputs/providers/HYVideoProvider.h"
#include "app/kinds/writers/encoders/HYStreamContextProvider.h"
#include "platform/frames/PixelBuffer.h"

namespace vela {

class NMMOWriter;

// The rule that chooses the size of an output's pictures. Stored as its number.
enum HYStreamSettingsVideoSizeType : int {
    HYStreamSettingsVideoSizeTypeSource = 0,
    HYStreamSettingsVideoSizeTypeHalfSource = 1,
    HYStreamSettingsVideoSizeTypeCustom = 2,
    HYStreamSettingsVideoSizeTypeProgram = 3,
    HYStreamSettingsVideoSizeTypeHalfProgram = 4
};

// How an output encodes its pictures. Width and height follow the size rule.
class HYVideoEncoderSettings : public HYStreamContextProvider {
public:
    static constexpr uint32_t h264 = fourCharCode("avc1");

    // With the defaults, or with what was stored.
    explicit HYVideoEncoderSettings(const Ref<HYOutputDestinationContext>& context,
                                    std::optional<QVariantMap> stored = std::nullopt)
        : HYStreamContextProvider(context), stored_(std::move(stored)) {}
    void setDelegate(const HYOutputDestinationContextProvider* delegate) override;

    Property<int64_t> videoDataRate{this, "videoDataRate", 2500};             // kbit/s
    Property<double> videoKeyFrameInterval{this, "videoKeyFrameInterval", 2}; // s
    Property<QString> videoHProfileLevelName{this, "videoHProfileLevelName"}; // empty: the encoder's choice
    Property<int> videoSizeType{this, "videoSizeType", HYStreamSettingsVideoSizeTypeSource,
                                &HYVideoEncoderSettings::updateStreamingSize};
    Property<uint32_t> videoCodecType{this, "videoCodecType", h264};
    Property<Ref<HYVideoProvider>> videoProvider{this, "videoProvider", nullptr,
                                                 &HYVideoEncoderSettings::updateStreamingSize};
    Property<int> videoSizeWidth{this, "videoSizeWidth"}, videoSizeHeight{this, "videoSizeHeight"};
    Property<unsigned> frameRateOption{this, "frameRateOption"}; // as HYOutputDispatcher takes it
    Property<bool> constantBitRate{this, "constantBitRate"};

    static bool isConstantBitRateSupported();
    static QString nameOfCodec(uint32_t codec);
    int minVideoSizeWidth() const;
    int minVideoSizeHeight() const;
    int maxVideoSizeWidth() const { return maxVideoSize().width(); }
    int maxVideoSizeHeight() const { return maxVideoSize().height(); }
    // A width or height beyond the limits is refused, and the limit put in its place.
    Result<void> validateValueForKey(const QString& key, QVariant& value) override;
    void updateStreamingSize();

    // What the rule gives at this moment; failing that the stored size, and failing that the show's.
    QSize encodedSize() const;
    // Gives a writer its video format and compression. `defaultCodec` stands in for a codec of 0.
    void configureWriter(NMMOWriter& writer, uint32_t defaultCodec = h264) const;

    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;
    // Leaves the size rule and the frame rate.
    void restorePropertyValuesToDefaultValues() override;

protected:
    void setup() override;
    const Fields& fields() const override;

private:
    QSize showSize() const;
    QSize maxVideoSize() const;
    QSize sizeByRule() const; // empty when the rule has nothing to say

    std::optional<QVariantMap> stored_; // until it is set up
    std::vector<Token> sizeTokens_;
};

} // namespace vela
