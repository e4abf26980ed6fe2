#include "app/core/audio/outputs/AudioOutput.h"

#include "app/core/audio/devices/HYAudioOutputDeviceError.h"
#include "platform/threads/Log.h"

namespace vela {

QStringList AudioOutput::outputChannels() const {
    QStringList names;
    for (int i = 1; i <= channelCount(); ++i) names.append(QStringLiteral("Ch. %1").arg(i));
    return names;
}

QList<int> AudioOutput::unconnectedOutputChannels() const {
    const QList<int> connected = connectedOutputChannels();
    QList<int> others;
    for (int i = 0; i < channelCount(); ++i)
        if (!connected.contains(i)) others.append(i);
    return others;
}

Result<QList<int>> AudioOutput::channelMapForMix(uint32_t) const {
    return HYAudioOutputDeviceError::errorWithCode(HYAudioOutputDeviceError::Placeholder);
}

Result<void> AudioOutput::setChannelMap(const QList<int>&, const QList<int>&, uint32_t) {
    return HYAudioOutputDeviceError::errorWithCode(HYAudioOutputDeviceError::Placeholder);
}

void AudioOutput::logInformation() const {
    logMessage(description());
}

QString AudioOutput::description() const {
    return QStringLiteral("<%1: 0x%2> %3, %4, %5, %6, volume %7")
        .arg(className())
        .arg(quintptr(this), 0, 16)
        .arg(name(), deviceUID(), deviceIsConnected() ? "Device CONNECTED" : "Device NOT connected",
             audioStreamIsConnected() ? "Engine CONNECTED" : "Engine NOT connected")
        .arg(double(volume()), 0, 'f', 2);
}

} // namespace vela
