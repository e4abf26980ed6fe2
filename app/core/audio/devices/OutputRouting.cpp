#include "app/core/audio/devices/OutputRouting.h"

#include "app/core/audio/devices/HYAudioOutputDeviceError.h"
#include "platform/object/Try.h"

#include <algorithm>

namespace vela {

namespace {

constexpr uint32_t NoMix = 0xFFFFFFFF;

Error fault(HYAudioOutputDeviceError::Code code) {
    return HYAudioOutputDeviceError::errorWithCode(code);
}

} // namespace

OutputRouting::OutputRouting(int deviceChannels)
    : slots_((deviceChannels + 1) / 2 * 2, -1), outputs_(deviceChannels, -1), isMono_(deviceChannels, false) {}

QList<uint32_t> OutputRouting::mixes() const {
    QList<uint32_t> mixes;
    for (int mix : slots_)
        if (mix >= 0 && !mixes.contains(uint32_t(mix))) mixes.append(uint32_t(mix));
    return mixes;
}

Result<QList<int>> OutputRouting::channelsForMix(uint32_t mix) const {
    if (mix == NoMix || slots_.isEmpty()) return fault(HYAudioOutputDeviceError::InvalidParameters);
    QList<int> channels;
    for (int i = 0; i < slots_.size(); ++i)
        if (slots_[i] == int(mix)) channels.append(i);
    if (channels.isEmpty()) return fault(HYAudioOutputDeviceError::MixNotConnected);
    return channels;
}

int OutputRouting::nextAvailableInputChannel() const {
    return int(slots_.indexOf(-1));
}

Result<OutputRouting::ChannelMap> OutputRouting::channelMapForMix(uint32_t mix) const {
    TRY(const auto channels, channelsForMix(mix));
    ChannelMap map;
    for (int channel : channels)
        for (int i = 0; i < outputs_.size(); ++i)
            if (outputs_[i] == channel) map.append(i);
    return map;
}

Result<void> OutputRouting::addMix(uint32_t mix, const QList<int>& channels) {
    if (mix == NoMix || channels.isEmpty() || slots_.isEmpty())
        return fault(HYAudioOutputDeviceError::InvalidParameters);
    for (int i = 0; i < channels.size(); ++i) {
        if (channels[i] != channels[0] + i) return fault(HYAudioOutputDeviceError::InputChannelsNotConsecutive);
        if (channels[i] < 0 || channels[i] >= slots_.size())
            return fault(HYAudioOutputDeviceError::NotEnoughInputChannels);
        if (slots_[channels[i]] != -1) return fault(HYAudioOutputDeviceError::InputChannelTaken);
    }
    for (int channel : channels) slots_[channel] = int(mix);
    return {};
}

Result<OutputRouting::ChannelMap> OutputRouting::validateChannelMap(const ChannelMap& map) const {
    if (map.isEmpty() || outputs_.isEmpty()) return fault(HYAudioOutputDeviceError::InvalidParameters);
    ChannelMap free = map;
    for (int& channel : free) {
        if (channel < 0 || channel >= outputs_.size()) return fault(HYAudioOutputDeviceError::InvalidOutputChannels);
        if (outputs_[channel] != -1) channel = -1;
    }
    return free;
}

Result<void> OutputRouting::setChannelMapForMix(const ChannelMap& map, uint32_t mix, const ChannelMap& oldMap) {
    TRY(const auto channels, channelsForMix(mix));
    OutputRouting changed = *this;
    for (int channel : oldMap)
        if (channel >= 0 && channel < outputs_.size() && channels.contains(outputs_[channel]))
            changed.outputs_[channel] = -1;
    TRY(const auto free, changed.validateChannelMap(map));
    if (std::all_of(free.begin(), free.end(), [](int channel) { return channel == -1; }))
        return fault(HYAudioOutputDeviceError::OutputChannelTaken);
    for (int i = 0; i < std::min(free.size(), channels.size()); ++i) {
        const int channel = free.at(i);
        if (channel == -1 || changed.outputs_[channel] != -1) continue;
        changed.outputs_[channel] = channels.at(i);
        changed.isMono_[channel] = free.count(channel) > 1;
    }
    *this = changed;
    return {};
}

Result<void> OutputRouting::removeMix(uint32_t mix) {
    TRY(const auto channels, channelsForMix(mix));
    for (int channel : channels) slots_[channel] = -1;
    for (int& slot : outputs_)
        if (channels.contains(slot)) slot = -1;
    return {};
}

float OutputRouting::crosspointVolume(int slot, int channel) const {
    const int played = outputs_[channel];
    if (played < 0 || slots_[slot] != slots_[played]) return 0;
    const QList<int> all = *channelsForMix(uint32_t(slots_[played]));
    const bool playsAll = std::all_of(all.begin(), all.end(), [this](int each) { return outputs_.contains(each); });
    if (isMono_[channel] || !playsAll) return 1.0f / float(all.size());
    return slot == played ? 1 : 0;
}

} // namespace vela
