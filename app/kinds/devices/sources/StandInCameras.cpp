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

const QString ShowHasLeftDevices = QStringLiteral("VelaShowHasLeftDevices");
// When a hub gets power, its cameras come one after the other, and the right one may be the last.
constexpr Seconds BetweenArrivals(2);

// Setting a camera takes its time.
const Queue& cameraQueue() {
    static const Queue& queue = *new Queue(QStringLiteral("Cameras of shows"));
    return queue;
}

// When a camera comes, and when another show lets go of one.
class StandInCameras : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;
    void activate() override {
        arrivals_ = NotificationCenter::shared().observe(this, HYDeviceManagerDidAddDeviceNotification, nullptr,
                                                         [this](Notification&) { findCameras(); });
        departures_ = NotificationCenter::shared().observe(this, ShowHasLeftDevices, nullptr,
                                                           [this](Notification&) { takeUpSettings(); });
        findCameras();
    }
    void cleanup() override {
        arrivals_.reset();
        standIns_ = {};
        departures_.reset();
        Queue::main().async(
            [] { NotificationCenter::shared().post(ShowHasLeftDevices, nullptr); }); // its sources go now
    }

private:
    void findCameras() {
        const auto owner = show();
        if (!owner) return;
        for (const auto& source : owner->sourceRepository->sourcesWithKindOfClass<HYDeviceVideoSource>())
            source->lookUpVideoDevice();
        standIns_ = Timer::once(Queue::main(), BetweenArrivals, [this] {
            if (const auto open = show()) findStandInCameras(*open);
        });
    }
    void takeUpSettings() const {
        const auto owner = show();
        if (!owner) return;
        for (const auto& source : owner->sourceRepository->sourcesWithKindOfClass<HYDeviceVideoSource>())
            cameraQueue().async([source] { source->takeUpSettings(); });
    }
    Token arrivals_, departures_;
    Timer standIns_;
};

const bool added = addShowAttachment<StandInCameras>();

void replace(const Ref<HYDevice>& absent, const Ref<HYDevice>& camera, const Ref<Show>& show) {
    cameraQueue().async([=] {
        camera->configureForShow(show, absent->dictionaryRepresentation());
        Queue::main().async([=] {
            if (absent->connected() || camera->isChosen(show.get())) return;
            for (const auto& source : show->sourceRepository->sourcesWithKindOfClass<HYDeviceVideoSource>())
                if (source->videoDevice() == absent) source->standIn(camera);
        });
    });
}

} // namespace

void findStandInCameras(Show& show) {
    requireMainThread();
    const auto& manager = HYDeviceManager::sharedDeviceManager();
    const QStringList silent = manager.areDeviceListsInitialized() ? Cameras::shared()->silentCameras() : QStringList();
    std::map<QString, Devices> missing, free; // by model, in the order of their sockets
    for (const auto& device : manager.videoDevices()) {
        const QString model = device->modelIdentifier();
        const bool isConnected = device->connected(), isChosen = device->isChosen(&show);
        if (model.isEmpty() || model == NDIModelIdentifier || isConnected == isChosen) continue;
        if (isConnected)
            free[model].append(device);
        else if (!device->captureDevice()->hasSerialNumber() && !silent.contains(device->deviceIdentifier()))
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
