#include "extension/camera/HYExtensionProvider.h"

#include "libs/foundation/BundleInformation.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <unistd.h>

namespace vela {

void HYExtensionProvider::serve(CameraLink& client) {
    std::weak_ptr<ManagedCameraDeviceSource> fed;
    const auto feed = [&](const Camera& camera) {
        const Camera before = std::exchange(fed, camera).lock();
        if (before && before != camera) before->stopStreamingSink();
        if (camera && before != camera) camera->startStreamingSink();
    };
    while (const auto request = client.nextRequest()) {
        const Camera camera = find(request->camera);
        if (request->camera.isEmpty()) {
            client.answer(setProperty(request->property, request->value));
        } else if (camera && request->picture) {
            feed(camera);
            camera->handleSinkBuffer(*request->picture);
            client.answer(QString(""));
        } else {
            const bool isAsked = camera && request->property == CameraProperty::liveCam;
            client.answer(isAsked ? std::optional(QStringLiteral("sc=%1").arg(camera->streamingCounter()))
                                  : std::nullopt);
        }
    }
    feed(nullptr);
}

std::optional<QString> HYExtensionProvider::setProperty(const QString& property, const QString& value) {
    std::lock_guard lock(mutex_);
    bool isAccepted = false;
    if (property == CameraProperty::version) {
        return bundleVersion();
    } else if (property == CameraProperty::keep) {
        isAccepted = applyKeepAlive(value);
    } else if (property == CameraProperty::add) {
        isAccepted = !value.isEmpty() && applyAddCamera(value);
    } else if (property == CameraProperty::remove) {
        isAccepted = !value.isEmpty() && applyRemoveCamera(value);
    } else if (property != CameraProperty::crash) {
        return std::nullopt;
    } else if (value == CameraProperty::crashWord) {
        std::puts("velaCast Camera Extension crashing now...");
        std::fflush(stdout);
        _exit(EXIT_FAILURE);
    }
    if (isAccepted) lastKeepAliveTime_ = hostSeconds();
    return QString("");
}

bool HYExtensionProvider::applyKeepAlive(const QString& text) {
    const QJsonDocument document = QJsonDocument::fromJson(text.toUtf8());
    if (!document.isArray()) return false;
    QList<HYVirtualCameraBase> records;
    for (const QJsonValue& value : document.array()) {
        const auto record = HYVirtualCameraBase::fromJson(value);
        if (!record) return false;
        records.append(*record);
    }
    managedCameraDeviceSources_.removeIf([&](const Camera& camera) {
        return std::ranges::none_of(records, [&](const auto& record) { return record.id == camera->deviceID; });
    });
    for (const HYVirtualCameraBase& record : records) addCamera(record);
    return true;
}

bool HYExtensionProvider::applyAddCamera(const QString& text) {
    const auto record = HYVirtualCameraBase::fromJson(QJsonDocument::fromJson(text.toUtf8()).object());
    if (record)
        addCamera(*record);
    else
        logMessage("controlDevices:addCamera :cannot create HYVirtualCamera");
    return record.has_value();
}

bool HYExtensionProvider::applyRemoveCamera(const QString& id) {
    if (!managedCameraDeviceSources_.removeOne(find(id))) logMessage("controlDevices:removeCamera :device not found");
    return true;
}

void HYExtensionProvider::addCamera(const HYVirtualCameraBase& record) {
    if (find(record.id)) return;
    if (ManagedCameraDeviceSource::canShow(record))
        managedCameraDeviceSources_.append(std::make_shared<ManagedCameraDeviceSource>(record));
    else
        logMessage("controlDevices: Failed to add device: No camera has such a size or rate.");
}

void HYExtensionProvider::checkKeepAlive(double now) {
    std::lock_guard lock(mutex_);
    if (now - lastKeepAliveTime_ > timerInterval) managedCameraDeviceSources_.clear();
}

HYExtensionProvider::Camera HYExtensionProvider::find(const QString& id) const {
    std::lock_guard lock(mutex_);
    const auto found =
        std::ranges::find_if(managedCameraDeviceSources_, [&](const Camera& camera) { return camera->deviceID == id; });
    return found == managedCameraDeviceSources_.end() ? nullptr : *found;
}

QStringList HYExtensionProvider::cameraIDs() const {
    std::lock_guard lock(mutex_);
    QStringList ids;
    for (const Camera& camera : managedCameraDeviceSources_) ids.append(camera->deviceID);
    return ids;
}

} // namespace vela
