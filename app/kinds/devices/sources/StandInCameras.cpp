#include "app/kinds/devices/sources/StandInCameras.h"

#include "app/core/show/Show.h"
#include "app/core/show/ShowAttachment.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/devices/sources/HYDeviceVideoSource.h"
#include "platform/capture/Cameras.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/ThreadChecks.h"

#include <map>

namespace vela {

namespace {

using Devices = HYDeviceManager::Devices;

// When a hub gets power, its cameras come one after the other, and the right one may be the last.
constexpr Seconds BetweenArrivals(2);

class StandInCameras : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;
    void activate() override {
        auto& center = NotificationCenter::shared();
        arrivals_ = center.observe(this, HYDeviceManagerDidAddDeviceNotification, nullptr,
                                   [this](Notification&) { findCameras(); });
        // An NDI sender that was started anew may be there before the one that it was is missed.
        departures_ = center.observe(this, HYDeviceManagerDidRemoveDeviceNotification, nullptr,
                                     [this](Notification&) { lookUpDevices(); });
        findCameras();
    }
    void cleanup() override {
        arrivals_.reset();
        departures_.reset();
        standIns_ = {};
    }

private:
    void lookUpDevices() {
        const auto owner = show();
        if (!owner) return;
        for (const auto& source : owner->sourceRepository->sourcesWithKindOfClass<HYDeviceAudioSource>())
            source->lookUpDevices();
    }
    void findCameras() {
        lookUpDevices();
        standIns_ = Timer::once(Queue::main(), BetweenArrivals, [this] {
            if (const auto open = show()) findStandInCameras(*open);
        });
    }
    Token arrivals_, departures_;
    Timer standIns_;
};

const bool added = addShowAttachment<StandInCameras>();

// With what the show has set on the one that is away.
void replace(const Ref<HYDevice>& absent, const Ref<HYDevice>& camera, const Ref<Show>& show) {
    Queue::main().async([=] { // it may be back by then
        if (absent->connected() || HYDeviceVideoSource::isShownIn(*show, camera)) return;
        camera->keep(show, absent->settings(show));
        for (const auto& source : show->sourceRepository->sourcesWithKindOfClass<HYDeviceVideoSource>())
            for (const auto& use : source->devices())
                if (use.isVideo() && use.device == absent) source->standIn(use.key, camera);
    });
}

} // namespace

void findStandInCameras(Show& show) {
    requireMainThread();
    const auto& manager = HYDeviceManager::sharedDeviceManager();
    const QStringList silent = manager.areDeviceListsInitialized() ? Cameras::shared()->silentCameras() : QStringList();
    const Devices all = manager.videoDevices(), present = manager.free(all, &show);
    std::map<QString, Devices> missing, free; // by model, in the order of their sockets
    for (const auto& device : all) {
        const QString model = device->modelIdentifier();
        const bool isShown = HYDeviceVideoSource::isShownIn(show, device);
        if (model.isEmpty() || model == NDIModelIdentifier) continue;
        if (!isShown && present.contains(device))
            free[model].append(device);
        else if (isShown && !device->connected() && !device->captureDevice()->hasSerialNumber() &&
                 !silent.contains(device->deviceIdentifier()))
            missing[model].append(device);
    }
    for (auto& [model, absent] : missing) {
        Devices& cameras = free[model];
        if (cameras.size() < absent.size()) continue;
        for (Devices* each : {&absent, &cameras}) std::ranges::sort(*each, {}, &HYDevice::deviceIdentifier);
        for (qsizetype index = 0; index < absent.size(); ++index) replace(absent[index], cameras[index], refOf(&show));
    }
}

} // namespace vela
