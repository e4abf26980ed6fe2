#pragma once

#include "platform/object/Result.h"

namespace vela {

// What speaks against playing mixes on certain channels of a device.
class HYAudioOutputDeviceError {
public:
    static inline const QString Domain = QStringLiteral("com.nemba.velaCast.audiooutputdevice");
    enum Code {
        Unknown = 0,
        InvalidParameters = 1,
        SameOutputChannel = 2,
        OutputChannelTaken = 3,
        InvalidOutputChannels = 4,
        MixNotConnected = 5,
        NotEnoughInputChannels = 6,
        InputChannelTaken = 7,
        InputChannelsNotConsecutive = 8,
        Placeholder = 9,
        InputChannelNotMapped = 10
    };
    static Error errorWithCode(int64_t code);
};

} // namespace vela
