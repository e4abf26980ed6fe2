#include "app/core/rendering/compositions/SourceFeeder.h"

#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/rendering/compositions/HYRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"

namespace vela {

SourceFeeder::SourceFeeder(HYRenderer& renderer, const QStringList& sourceInputKeys) : renderer_(renderer) {
    static const std::pair<Fact, QString> suffixes[] = {{RemainingTime, HYProtocolSuffixRemainingTime},
                                                        {Type, HYProtocolSuffixType},
                                                        {Name, HYProtocolSuffixName},
                                                        {Identifier, HYProtocolSuffixIdentifier},
                                                        {TallyState, HYProtocolSuffixTallyState},
                                                        {Data, HYProtocolSuffixData},
                                                        {Volume, HYProtocolSuffixAudioVolume},
                                                        {Pan, HYProtocolSuffixAudioPanning},
                                                        {Level0, HYProtocolSuffixAudioLevel0},
                                                        {Level1, HYProtocolSuffixAudioLevel1},
                                                        {Raw0, HYProtocolSuffixAudioLevel0Raw},
                                                        {Raw1, HYProtocolSuffixAudioLevel1Raw}};
    for (const QString& key : sourceInputKeys) {
        Input& input = inputs_.emplace_back(Input{.key = key});
        for (const auto& [fact, suffix] : suffixes)
            if (const QString port = sourceInformationKey(key, suffix); renderer.inputKeys().contains(port))
                input.facts.emplace_back(fact, port);
    }
}

void SourceFeeder::feed(const SourceBindings::Sources& sources, double time, double frameDuration, bool unfiltered) {
    for (Input& input : inputs_) {
        const auto source = sources.value(input.key);
        if (!source) {
            if (std::exchange(input.picture, std::nullopt)) {
                renderer_.HYRenderer::setValue({}, input.key);
                tellFacts(input, nullptr);
            }
            continue;
        }
        source->startRolling(time);
        source->cycleWithLayerTime(time, frameDuration);
        feedPicture(input, *source, time, unfiltered && input.key == CompositionInputImageKey);
        tellFacts(input, source.get());
    }
}

void SourceFeeder::feedPicture(Input& input, RenderedSource& source, double time, bool unfiltered) {
    VideoFrameRef frame;
    if (source.isVideoSource()) frame = unfiltered ? source.unfilteredVideoFrame() : source.getVideoFrameForTime(time);
    const Image picture = frame ? frame->videoFrame() : Image();
    // The input may have been emptied meanwhile by others.
    const bool isThere = input.picture == picture && (!picture || renderer_.valueForInputKey(input.key).isValid());
    if (isThere && !(frame && frame->isAnimated())) return;
    input.picture = picture;
    renderer_.HYRenderer::setValue(picture ? QVariant::fromValue(picture) : QVariant(), input.key);
}

void SourceFeeder::clear() {
    for (Input& input : inputs_) {
        renderer_.HYRenderer::setValue({}, input.key);
        tellFacts(input, nullptr);
    }
    forget();
}

void SourceFeeder::forget() {
    for (Input& input : inputs_) input.picture.reset();
}

void SourceFeeder::tellFacts(const Input& input, const RenderedSource* source) {
    const bool asksForLevels = !input.facts.empty() && input.facts.back().first >= Volume; // they come last
    const HYAudioMeterValues meter = source && asksForLevels
                                         ? source->meterValues().value_or(HYAudioMeterValues{.volume = 0, .pan = 0})
                                         : HYAudioMeterValues();
    for (const auto& [which, port] : input.facts) renderer_.HYRenderer::setValue(fact(which, source, meter), port);
}

QVariant SourceFeeder::fact(Fact fact, const RenderedSource* source, const HYAudioMeterValues& meter) {
    switch (fact) {
    case RemainingTime:
        return source ? source->remainingTime() : HYProtocolUnknownRemainingTime;
    case Type:
        return int(source ? source->type() : HYVideoSourceType::NoVideo);
    case Name:
        return source ? source->name() : QStringLiteral("None");
    case Identifier:
        return source ? source->identifier() : QStringLiteral("");
    case TallyState:
        return uint(source ? source->tallyState() : HYTallyStateOff);
    case Data:
        return source ? source->data() : QVariantMap();
    case Volume:
        return double(meter.volume);
    case Pan:
        return double(meter.pan);
    case Level0:
        return double(meter.peak.own[0]);
    case Level1:
        return double(meter.peak.own[1]);
    case Raw0:
        return double(meter.rms.heard[0]);
    case Raw1:
        return double(meter.rms.heard[1]);
    }
    return {};
}

} // namespace vela
