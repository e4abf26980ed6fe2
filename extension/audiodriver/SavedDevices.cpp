#include "extension/audiodriver/SavedDevices.h"

#include "platform/data/Folders.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

#include <QFile>

namespace vela {

namespace {

using Client = HYAudioSharedMemoryRingBufferClient;

QString path() {
    return applicationSupportFolder() + "/VirtualAudioDevices.plist";
}

} // namespace

std::vector<Client> savedCaptureDevices() {
    if (!QFile::exists(path())) return {};
    const auto file = readPropertyListFile(path());
    if (!file) {
        velaLog(LogAudio, 1, file.error().localizedDescription());
        return {};
    }
    std::vector<Client> devices;
    for (const QVariant& entry : listValue(file->root).value_or(QVariantList())) {
        const QVariantMap device = entry.toMap();
        const Client client{stringValue(device["DeviceName"]).value_or(QString()).toUtf8(),
                            stringValue(device["DeviceUID"]).value_or(QString()).toUtf8(), Client::Capture,
                            doubleValue(device["DeviceSampleRate"]).value_or(0)};
        if (Client::fromBytes(client.toBytes())) devices.push_back(client);
    }
    return devices;
}

void saveCaptureDevices(const std::vector<Client>& devices) {
    QVariantList list;
    for (const Client& client : devices)
        list.append(QVariantMap{{"DeviceName", QString::fromUtf8(client.name)},
                                {"DeviceUID", QString::fromUtf8(client.uid)},
                                {"DeviceSampleRate", client.sampleRate}});
    if (const auto saved = writePropertyListFile(path(), list); !saved)
        velaLog(LogAudio, 1, saved.error().localizedDescription());
}

} // namespace vela
