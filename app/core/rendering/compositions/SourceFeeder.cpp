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

static VideoFrameRef frameOf(RenderedSource& source, double time, double frameDuration, bool unfiltered) {
    source.startRolling(time);
    source.cycleWithLayerTime(time, frameDuration);
    if (!source.isVideoSource()) return nullptr;
    return unfiltered ? source.unfilteredVideoFrame() : source.getVideoFrameForTime(time);
}

static Image pictureOf(const VideoFrameRef& frame) {
    return frame ? frame->videoFrame() : Image();
}

void SourceFeeder::feed(const SourceBindings::Sources& sources, double time, double frameDuration, bool unfiltered) {
    for (Input& input : inputs_) {
        const auto source = sources.value(input.key);
        if (!source) {
            if (std::exchange(input.picture, std::nullopt)) {
                renderer_.feedValue({}, input.key);
                tellFacts(input, nullptr);
            }
            continue;
        }
        const bool isUnfiltered = unfiltered && input.key == CompositionInputImageKey;
        feedPicture(input, frameOf(*source, time, frameDuration, isUnfiltered));
        tellFacts(input, source.get());
    }
}

bool SourceFeeder::hasNews(const SourceBindings::Sources& sources, double time, double frameDuration) const {
    return std::ranges::any_of(inputs_, [&](const Input& input) {
        const auto source = sources.value(input.key);
        if (!source) return false;
        if (lacks(input, frameOf(*source, time, frameDuration, false))) return true;
        const HYAudioMeterValues meter = meterFor(input, source.get());
        return std::ranges::any_of(input.facts, [&](const auto& told) {
            return renderer_.valueForInputKey(told.second) != fact(told.first, source.get(), meter);
        });
    });
}

bool SourceFeeder::lacks(const Input& input, const Frame& frame) const {
    const Image picture = pictureOf(frame);
    // The input may have been emptied meanwhile by others.
    const bool isThere = input.picture == picture && (!picture || renderer_.valueForInputKey(input.key).isValid());
    return !isThere || (frame && frame->isAnimated());
}

void SourceFeeder::feedPicture(Input& input, const Frame& frame) {
    if (!lacks(input, frame)) return;
    const Image picture = pictureOf(frame);
    input.picture = picture;
    renderer_.feedValue(picture ? QVariant::fromValue(picture) : QVariant(), input.key);
}

void SourceFeeder::clear() {
    for (Input& input : inputs_) {
        renderer_.feedValue({}, input.key);
        tellFacts(input, nullptr);
    }
    forget();
}

void SourceFeeder::forget() {
    for (Input& input : inputs_) input.picture.reset();
}

HYAudioMeterValues SourceFeeder::meterFor(const Input& input, const RenderedSource* source) {
    const bool asksForLevels = !input.facts.empty() && input.facts.back().first >= Volume; // they come last
    if (!source || !asksForLevels) return {};
    return source->meterValues().value_or(HYAudioMeterValues{.volume = 0, .pan = 0});
}

void SourceFeeder::tellFacts(const Input& input, const RenderedSource* source) {
    const HYAudioMeterValues meter = meterFor(input, source);
    for (const auto& [which, port] : input.facts) renderer_.feedValue(fact(which, source, meter), port);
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
