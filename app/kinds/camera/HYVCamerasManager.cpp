#include "app/kinds/camera/HYVCamerasManager.h"

#include "app/base/shell/LaunchSteps.h"
#include "libs/foundation/BundleInformation.h"
#include "platform/data/ChildProcess.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <QCoreApplication>
#include <QJsonArray>
#include <QJsonDocument>

namespace vela {

namespace {

const QString removedKey = QStringLiteral("HYCameraExtensionIsRemoved");
constexpr double launchInterval = 3; // s

const bool provided = LaunchSteps::provide(
    "VirtualCameras", [] { VirtualDeviceAddOns::shared().cameraExtension = refOf(&HYVCamerasManager::shared()); });

bool canShowCameras() {
    const QString folder = qEnvironmentVariable("PIPEWIRE_RUNTIME_DIR", qEnvironmentVariable("XDG_RUNTIME_DIR"));
    return QFile::exists("/sys/module/v4l2loopback") || QFile::exists(folder + "/pipewire-0");
}

QString textOf(const QJsonDocument& document) {
    return document.toJson(QJsonDocument::Compact);
}

} // namespace

HYVCamerasManager& HYVCamerasManager::shared() {
    static auto& manager = *new Ref<HYVCamerasManager>(make<HYVCamerasManager>());
    return *manager;
}

void HYVCamerasManager::setup() {
    updateStatus();
    timer_ = Timer(
        queue_, Seconds(1), [this] { keepAlive(); }, Seconds(1), Seconds(0.15));
}

QString HYVCamerasManager::bundleVersion() const {
    return vela::bundleVersion();
}

void HYVCamerasManager::updateStatus() {
    using enum ExtensionStatus;
    const bool isThere = canShowCameras() && !UserDefaults::standard().boolValue(removedKey);
    const auto status = !isThere                                             ? NotInstalled
                        : provider_ && installedVersion() != bundleVersion() ? OtherVersion
                                                                             : Installed;
    if (extensionStatus() != int(status)) extensionStatus = int(status);
}

void HYVCamerasManager::installExtension(Completion completion) {
    queue_.async([this, completion] {
        UserDefaults::standard().remove(removedKey);
        if (installedVersion() != bundleVersion())
            write(CameraProperty::crash, CameraProperty::crashWord); // ours follows
        keepAlive();
        if (isInstalled()) return completion({});
        completion(Error::describing(CameraExtensionIdentifier, 1,
                                     "Neither PipeWire nor the driver v4l2loopback is there. Install the package "
                                     "v4l2loopback-dkms, then run: sudo modprobe v4l2loopback exclusive_caps=1 "
                                     "card_label=velaCast"));
    });
}

void HYVCamerasManager::removeExtension(Completion completion) {
    queue_.async([this, completion] {
        UserDefaults::standard().setValue(removedKey, true);
        keepAlive();
        completion({});
    });
}

void HYVCamerasManager::crashCameraExtension() {
    queue_.async([this] { write(CameraProperty::crash, CameraProperty::crashWord); });
}

// A camera is kept also when the process can't be told now: it gets it with the next list.
void HYVCamerasManager::addVirtualCamera(const HYVirtualCameraBase& record, std::function<void(bool)> onWatched) {
    queue_.async([this, record, onWatched] {
        cameras_.append({record, onWatched});
        if (!isInstalled()) return;
        getExtensionProvider();
        write(CameraProperty::add, textOf(QJsonDocument(record.toJson())));
    });
}

void HYVCamerasManager::removeVirtualCamera(const QString& id) {
    queue_.async([this, id] {
        const auto found = std::ranges::find(cameras_, id, [](const Camera& camera) { return camera.record.id; });
        if (found != cameras_.end()) cameras_.erase(found);
        write(CameraProperty::remove, id);
    });
}

void HYVCamerasManager::keepAlive() {
    updateStatus();
    const bool isNeeded = !cameras_.isEmpty() && ExtensionStatus(extensionStatus()) != ExtensionStatus::NotInstalled;
    QJsonArray records;
    if (isNeeded) {
        getExtensionProvider();
        for (const Camera& camera : cameras_) records.append(camera.record.toJson());
    }
    write(CameraProperty::keep, textOf(QJsonDocument(records)));
    for (const Camera& camera : cameras_)
        camera.onWatched(write(CameraProperty::liveCam, "random", camera.record.id).value_or("sc=0") != "sc=0");
    if (!isNeeded) provider_.reset(); // it ends by itself
}

void HYVCamerasManager::getExtensionProvider() {
    if (provider_) return;
    provider_ = CameraLink::connect();
    if (provider_) {
        installedVersion_ = write(CameraProperty::version, {}).value_or(QString());
    } else if (hostSeconds() >= nextLaunch_) {
        const bool isFirst = std::exchange(nextLaunch_, hostSeconds() + launchInterval) == 0;
        const QString program = QCoreApplication::applicationDirPath() + '/' + CameraExtensionIdentifier;
        // The extension outlives a crash of ours, so that its readers see the placeholder.
        if (!startDetached(program) && isFirst) logMessage("The camera extension can't be started: " + program);
    }
}

std::optional<QString> HYVCamerasManager::write(const QString& property, const QString& value, const QString& camera) {
    if (!provider_) return std::nullopt;
    const std::optional<QString> answer = provider_->ask({property, camera, value});
    if (provider_->isBroken()) provider_.reset();
    return answer;
}

} // namespace vela
