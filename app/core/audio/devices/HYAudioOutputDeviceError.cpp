#include "app/core/audio/devices/HYAudioOutputDeviceError.h"

#include <iterator>

namespace vela {

Error HYAudioOutputDeviceError::errorWithCode(int64_t code) {
    static const char* const texts[] = {
        "Unknown error",
        "One or more input parameter values are invalid, e.g. array is empty or nil.",
        "Input channels cannot be mapped to the same output channel.",
        "Output channel is already mapped to another input channel.",
        "Channel map contains invalid output channels.",
        "Input channels for mix do not exist.",
        "Not enough free input channels available.",
        "Input channel is already mapped.",
        "Input channels are not consecutive.",
        "Device is a placeholder representation that cannot perform the requested operation.",
        "An input channel is not in the channel map."};
    if (code < 0 || code >= int64_t(std::size(texts))) return Error(Domain, code);
    return Error::describing(Domain, code, QString::fromUtf8(texts[code]));
}

} // namespace vela
