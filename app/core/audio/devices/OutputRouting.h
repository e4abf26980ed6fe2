#pragma once

#include "platform/object/Result.h"

#include <QList>

namespace vela {

// Which mixes play on which channels of a device. Each mix takes as many slots in a row as it has channels; each
// channel of the device plays one slot or none. -1 stands for none. A value; what fails changes nothing.
class OutputRouting {
public:
    // An entry for each channel of a mix: the channel of the device, from 0 on, that it plays on.
    using ChannelMap = QList<int>;

    explicit OutputRouting(int deviceChannels = 0);

    const QList<int>& inputChannelMap() const { return slots_; }    // the mix in each slot
    const QList<int>& outputChannelMap() const { return outputs_; } // the slot that each channel of the device plays
    void setOutputChannelMap(const QList<int>& map) { outputs_ = map; }

    // In the order of their slots.
    QList<uint32_t> mixes() const;
    Result<QList<int>> channelsForMix(uint32_t mix) const;
    int nextAvailableInputChannel() const;
    // Where the mix plays. More entries than it has channels when it plays on several.
    Result<ChannelMap> channelMapForMix(uint32_t mix) const;

    // Takes the slots, which must follow each other.
    Result<void> addMix(uint32_t mix, const QList<int>& channels);
    // Takes the channels of the device that are free, and gives up those of `oldMap` that the mix plays on.
    Result<void> setChannelMapForMix(const ChannelMap& map, uint32_t mix, const ChannelMap& oldMap = {});
    // The map with -1 in place of channels that are taken.
    Result<ChannelMap> validateChannelMap(const ChannelMap& map) const;
    // The others keep their slots, so that nobody has to interrupt them.
    Result<void> removeMix(uint32_t mix);

    // How loud a slot is heard on a channel of the device: in full on one that plays it. One that plays a mix in mono
    // gets the mean of the mix's slots, and so do all of them while the device doesn't play every slot.
    float crosspointVolume(int slot, int channel) const;

private:
    QList<int> slots_, outputs_;
    QList<bool> isMono_; // by channel of the device
};

} // namespace vela
