#pragma once

#include "app/kinds/writers/encoders/HYStreamContextProvider.h"
#include "platform/frames/PixelBuffer.h"

namespace vela {

class NMMOWriter;

// How an output encodes its sound. Rate and channels are those of the show's audio engine.
class HYAudioEncoderSettings : public HYStreamContextProvider {
public:
    static constexpr uint32_t aac = fourCharCode("aac "), linearPCM = fourCharCode("lpcm");

    Property<int64_t> audioDataRate{this, "audioDataRate", 64}; // kbit/s
    Property<uint32_t> audioCodec{this, "audioCodec", aac};

    // Gives a writer its audio format and bit rate: with `codec` whatever is set here, or else with `audioCodec`.
    void configureWriter(NMMOWriter& writer, uint32_t codec = 0) const;

    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;
    void restorePropertyValuesToDefaultValues() override;

protected:
    void setup() override { addKVOObservers(); }
    const Fields& fields() const override;
};

} // namespace vela
