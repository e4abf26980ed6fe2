#include "app/core/audio/units/HYAudioUnit.h"

#include "platform/frames/PixelBuffer.h"

#include <QStringList>

namespace vela {

namespace {

AudioNodeUnit create(AudioGraph& graph, AudioUnitKind kind, std::initializer_list<float> parameters) {
    AudioNodeUnit created{graph.addNode(kind), {}};
    created.unit = graph.unit(created.node);
    uint32_t id = 0;
    for (const float value : parameters) created.unit->setParameter({id++}, value);
    return created;
}

QString describePcm(const AudioStreamDescription& format) {
    using Flags = AudioStreamDescription::Flags;
    const uint32_t interleaved = format.isPlanar() ? 1 : std::max(1u, format.channelsPerFrame);
    const uint32_t wordBytes = format.bytesPerFrame / interleaved;
    const uint32_t fraction = (format.flags >> 7) & 0x3F;

    QStringList words;
    words << (fraction ? QStringLiteral("%1.%2-bit").arg(format.bitsPerChannel - fraction).arg(fraction)
                       : QStringLiteral("%1-bit").arg(format.bitsPerChannel));
    if (wordBytes > 1) words << (format.flags & Flags::BigEndian ? "big-endian" : "little-endian");
    if (format.isFloat())
        words << "float";
    else
        words << (format.flags & Flags::SignedInteger ? "signed" : "unsigned") << "integer";
    const bool isHigh = format.flags & Flags::AlignedHigh;
    if (wordBytes * 8 > format.bitsPerChannel)
        words << QStringLiteral("%1in %2 bytes")
                     .arg(format.flags & Flags::Packed ? "packed " : "unpacked ")
                     .arg(wordBytes);
    if (wordBytes * 8 > format.bitsPerChannel || format.bitsPerChannel % 8)
        words << (isHigh ? "high-aligned" : "low-aligned");
    words << (format.isPlanar() ? "non-interleaved" : "interleaved")
          << QStringLiteral("%1 bpf %2 fpp %3 bpp")
                 .arg(format.bytesPerFrame)
                 .arg(format.framesPerPacket)
                 .arg(format.bytesPerPacket);
    return words.join(' ');
}

QString describeLossless(const AudioStreamDescription& format) {
    constexpr int depths[] = {16, 20, 24, 32}; // by flags from 1 on
    const QString source = format.flags >= 1 && format.flags <= 4
                               ? QStringLiteral("%1-bit source").arg(depths[format.flags - 1])
                               : QStringLiteral("from UNKNOWN source bit depth");
    return source + QStringLiteral(" %1 frames/packet").arg(format.framesPerPacket);
}

} // namespace

AudioNodeUnit HYAudioUnitCreateDynamicsUnit(AudioGraph& graph) {
    return create(graph, AudioUnitKind::Dynamics, {-10, 10, 5, -70, 0.005f, 0.05f, 0});
}

AudioNodeUnit HYAudioUnitCreateDelayUnit(AudioGraph& graph, float delayTime, double sampleRate) {
    return create(graph, AudioUnitKind::Delay, {100, delayTime, 0, float(sampleRate * 0.5)});
}

AudioStatus HYAudioUnitSetSampleRate(AudioUnit& unit, AudioScope scope, uint32_t element, double sampleRate) {
    AudioStreamDescription format;
    const AudioStatus status = unit.format(scope, element, format);
    if (status) return status;
    format.sampleRate = sampleRate;
    return unit.setFormat(scope, element, format);
}

AudioStatus HYAudioUnitSetBusses(AudioUnit& unit, AudioScope scope, uint32_t count, uint32_t channels,
                                 double sampleRate) {
    AudioStatus status = unit.setBusCount(scope, count);
    for (uint32_t bus = 0; bus < count && !status; ++bus)
        status = unit.setFormat(scope, bus, AudioStreamDescription::planarFloat(sampleRate, int(channels)));
    return status;
}

AudioStatus HYAudioUnitSetCrosspointVolume(AudioUnit& matrix, uint32_t inputChannel, uint32_t outputChannel,
                                           float volume) {
    return matrix.setParameter({AudioMixerVolume, AudioScope::Global, inputChannel << 16 | (outputChannel & 0xFFFF)},
                               volume);
}

std::optional<AudioParameterEvent> HYAudioUnitCreateRampedParameterEvent(const AudioUnit& unit,
                                                                         const AudioParameter& parameter,
                                                                         uint32_t frames, float start, float end) {
    const auto info = unit.parameterInfo(parameter);
    if (!info || !info->canRamp) return std::nullopt;
    return AudioParameterEvent{parameter, AudioParameterEvent::Ramped, 0, frames, start, end};
}

QString HYAudioUnitCreateStringFromAudioStreamBasicDescription(const AudioStreamDescription& format) {
    const QString head = QStringLiteral("%1ch %2Hz %3")
                             .arg(format.channelsPerFrame)
                             .arg(format.sampleRate, 0, 'f', 6)
                             .arg(fourCharText(format.formatId));
    if (format.isPcm()) return head + ' ' + describePcm(format);
    if (format.formatId == fourCharCode("alac")) return head + ' ' + describeLossless(format);
    return head + QStringLiteral(" %1 bits/channel %2 bytes/packet %3 frames/packet %4 bytes/frame")
                      .arg(format.bitsPerChannel)
                      .arg(format.bytesPerPacket)
                      .arg(format.framesPerPacket)
                      .arg(format.bytesPerFrame);
}

} // namespace vela
