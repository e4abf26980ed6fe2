#include "extension/audiodriver/VirtualAudioDriver.h"

#include "extension/audiodriver/AudioRingReader.h"
#include "extension/audiodriver/SavedDevices.h"
#include "extension/audiodriver/ShownDevice.h"
#include "libs/virtualaudio/HYAudioVirtualDriverComLink.h"
#include "libs/virtualaudio/HYSharedSemaphore.h"
#include "platform/data/FileDescriptor.h"
#include "platform/threads/Log.h"

#include <QCoreApplication>
#include <QSocketNotifier>
#include <set>
#include <sys/file.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

namespace vela {

namespace {

constexpr int SoundInterval = 5;                 // ms
constexpr int FirstApplicationPatience = 30'000; // ms
// In which a driver that has lost its last application clears up.
constexpr std::chrono::seconds HandoverPatience(2);

// Behind the part of the table that others know: the process that each slot belongs to, 0 for none.
constexpr size_t ownerOffset(size_t slot) {
    return HYAudioSharedMemoryRingBufferClientInfo::Size + slot * sizeof(pid_t);
}
constexpr size_t TableSize = ownerOffset(HYAudioSharedMemoryRingBufferClientInfoMaxClients);

QByteArray tableName() {
    return HYAudioSharedMemoryRingBufferClientInfoIPCReferenceName_velaCast;
}

} // namespace

VirtualAudioDriver::VirtualAudioDriver() {
    soundTimer_.setTimerType(Qt::PreciseTimer);
    soundTimer_.setInterval(SoundInterval);
    QObject::connect(&soundTimer_, &QTimer::timeout, &soundTimer_, [this] { passSound(); });
}

VirtualAudioDriver::~VirtualAudioDriver() {
    observations_.clear();
    *self_ = nullptr;
    saving_.sync([] {});
    std::erase_if(devices_, [](const auto& device) { return device.second.isLeft; });
    // An application that still plays into a ring starts another driver, which takes over all as after a crash.
    const bool isInUse = !processes_.empty() && hasOutputs();
    for (const auto& [record, device] : devices_) {
        if (!isInUse) destroySharedMemoryBuffer_POSIX(record);
        if (isInUse && device.ring) device.ring->keepName();
    }
    devices_.clear();
    if (table_ && !isInUse) destroySharedMemoryBuffer_POSIX(tableName());
}

bool VirtualAudioDriver::hasOutputs() const {
    return std::ranges::any_of(devices_, [](const auto& device) { return device.second.ring != nullptr; });
}

bool VirtualAudioDriver::becomeTheOnlyOne() {
    singleInstance_ = std::make_unique<FileDescriptor>(openVirtualDriverLock());
    if (*singleInstance_ < 0) return false;
    const auto deadline = std::chrono::steady_clock::now() + HandoverPatience;
    while (flock(*singleInstance_, LOCK_EX | LOCK_NB) != 0) {
        if (std::chrono::steady_clock::now() > deadline) {
            velaLog(LogAudio, 3, QStringLiteral("A virtual audio driver runs already"));
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

bool VirtualAudioDriver::start(pid_t application) {
    if (!becomeTheOnlyOne() || (application && !watch(application))) return false;
    observe(HYAudioVirtualDriverComLinkClientSignalLaunch, &VirtualAudioDriver::applicationSignalled);
    observe(HYAudioVirtualDriverComLinkClientInfoLockRequireRequest, &VirtualAudioDriver::lockRequested);
    observe(HYAudioVirtualDriverComLinkClientInfoLockReleaseRequest, &VirtualAudioDriver::releaseRequested);
    server_ = std::make_unique<SoundServerModules>();
    if (!openTable()) return false;
    removeClientsOfEnded();
    update(0);
    if (!application) QTimer::singleShot(FirstApplicationPatience, &soundTimer_, [this] { endWithoutApplication(); });
    return true;
}

// The table of a driver that crashed is taken over with its devices.
bool VirtualAudioDriver::openTable() {
    const bool isThere = findSharedMemoryBuffer(memory_, tableName()) == 0 && memory_.size() == TableSize;
    if (!isThere && createSharedMemoryBuffer_POSIX(memory_, TableSize, tableName()) != 0) return false;
    table_ = Table::get();
    if (!isThere && table_)
        for (const Client& device : savedCaptureDevices())
            table_->addClient(device.name, device.uid, device.deviceType, device.sampleRate);
    return table_.has_value();
}

void VirtualAudioDriver::observe(const QString& name, void (VirtualAudioDriver::*handler)(pid_t)) {
    observations_.push_back(HYAudioVirtualDriverComLink_RegisterCallbackForNotification(
        name, [self = self_, handler](const QString&, pid_t sender) {
            Queue::main().async([self, handler, sender] {
                if (*self) ((*self)->*handler)(sender);
            });
        }));
}

// The lock

void VirtualAudioDriver::applicationSignalled(pid_t process) {
    if (lockedBy_ == process) lockedBy_ = 0;
    if (watch(process) && !lockedBy_) update(process); // shows what was hidden while there was no application
}

void VirtualAudioDriver::lockRequested(pid_t process) {
    // A process that gave up waiting asks again.
    const bool isFree = (!lockedBy_ || lockedBy_ == process) && watch(process);
    if (isFree) lockedBy_ = process;
    HYAudioVirtualDriverComLink_PostNotification(isFree ? HYAudioVirtualDriverComLinkClientInfoLockRequireReplyOK
                                                        : HYAudioVirtualDriverComLinkClientInfoLockRequireReplyDeny);
}

void VirtualAudioDriver::releaseRequested(pid_t process) {
    if (lockedBy_ != process) {
        HYAudioVirtualDriverComLink_PostNotification(HYAudioVirtualDriverComLinkClientInfoLockReleaseReplyDeny);
        return;
    }
    update(process);
    lockedBy_ = 0;
    removeClientsOfEnded();
    HYAudioVirtualDriverComLink_PostNotification(HYAudioVirtualDriverComLinkClientInfoLockReleaseReplyOK);
}

// Processes

bool VirtualAudioDriver::watch(pid_t process) {
    if (processes_.contains(process)) return true;
    auto descriptor = std::make_unique<FileDescriptor>(int(syscall(SYS_pidfd_open, process, 0)));
    if (*descriptor < 0) return false;
    auto notifier = std::make_unique<QSocketNotifier>(int(*descriptor), QSocketNotifier::Read);
    QObject::connect(notifier.get(), &QSocketNotifier::activated, notifier.get(), [this, process] {
        processes_.at(process).notifier->setEnabled(false);
        Queue::main().async([self = self_, process] { // it must not free itself
            if (*self) (*self)->processEnded(process);
        });
    });
    processes_.emplace(process, Process{std::move(descriptor), std::move(notifier)});
    return true;
}

void VirtualAudioDriver::processEnded(pid_t process) {
    processes_.erase(process);
    if (lockedBy_ == process) {
        // The process had its turn at the semaphore as well, and can't give it back.
        HYSharedSemaphoreReset(HYSharedSemaphoreName_VirtualAudioDriverComLink);
        update(process);
        lockedBy_ = 0;
    }
    if (!lockedBy_) removeClientsOfEnded(); // else at the release
    endWithoutApplication();
}

void VirtualAudioDriver::removeClientsOfEnded() {
    const auto slots = table_->slots();
    for (size_t i = 0; i < slots.size(); ++i) {
        pid_t owner = 0;
        memory_.read(ownerOffset(i), &owner, sizeof owner);
        const auto client = slots[i].isEmpty() ? std::nullopt : Client::read(slots[i]);
        const bool isUsers = client && client->deviceType == Client::Capture;
        if (slots[i].isEmpty() || isUsers || !owner || watch(owner)) continue;
        if (!client || table_->removeClient(client->uid) != 0) table_->clearSlot(slots[i]);
    }
    update(0);
}

// Devices

void VirtualAudioDriver::update(pid_t process) {
    const auto slots = table_->slots();
    std::set<QByteArray> present;
    bool capturesChanged = false;
    for (size_t i = 0; i < slots.size(); ++i) {
        if (slots[i] != slots_[i] && process) memory_.write(ownerOffset(i), &process, sizeof process);
        const auto client = slots[i].isEmpty() ? std::nullopt : Client::read(slots[i]);
        if (!client || Client::recordName(client->uid) != slots[i] || !present.insert(slots[i]).second) continue;
        const auto known = devices_.find(slots[i]);
        if (known != devices_.end() && known->second.shown && known->second.client == *client) continue;
        capturesChanged |= client->deviceType == Client::Capture;
        show(slots[i], *client);
    }
    slots_ = slots;
    // A meeting that records a device would go on with the room's microphone when that goes. So it stays, silent, and
    // has sound again when the application brings it back.
    for (auto& [record, device] : devices_)
        device.isLeft = !present.contains(record) && device.ring && device.shown && device.shown->isHeard();
    for (auto device = devices_.begin(); device != devices_.end();) {
        if (present.contains(device->first) || device->second.isLeft) {
            ++device;
            continue;
        }
        capturesChanged |= device->second.client.deviceType == Client::Capture;
        device = devices_.erase(device);
    }
    if (hasOutputs() != soundTimer_.isActive()) hasOutputs() ? soundTimer_.start() : soundTimer_.stop();
    if (!capturesChanged) return;
    // A disk may take longer than the sound can wait.
    if (process) saving_.async([devices = table_->captureDeviceList()] { saveCaptureDevices(devices); });
    HYAudioVirtualDriverComLink_PostNotification(HYAudioVirtualDriverComLinkCaptureDevicesChanged);
}

// A device that is renamed keeps its ring: the application has opened it for good.
void VirtualAudioDriver::show(const QByteArray& record, const Client& client) {
    Device& device = devices_[record];
    Client before = std::exchange(device.client, client);
    before.name = client.name;
    // Another name makes another device for the sound server: a meeting that records this one would go on with the
    // room's microphone.
    device.awaitsName = device.shown && before == client && device.shown->isHeard();
    if (device.awaitsName) return;
    device.shown = nullptr; // first, since both have the same name
    if (client.deviceType == Client::Capture) {
        device.ring = nullptr;
    } else if (!device.ring) {
        device.ring = AudioRingReader::create(client.uid);
        if (!device.ring) return;
    }
    device.shown = std::make_unique<ShownDevice>(*server_, client);
}

void VirtualAudioDriver::passSound() {
    for (auto& [record, device] : devices_) {
        if (device.ring && device.shown) device.shown->pass(*device.ring);
        if (device.awaitsName && !device.isLeft) show(record, Client(device.client));
    }
    const auto isOver = [](const auto& device) { return device.second.isLeft && !device.second.shown->isHeard(); };
    if (std::erase_if(devices_, isOver) == 0) return;
    if (!hasOutputs()) soundTimer_.stop();
    endWithoutApplication();
}

void VirtualAudioDriver::endWithoutApplication() {
    if (!processes_.empty()) return;
    if (std::ranges::none_of(devices_, [](const auto& device) { return device.second.isLeft; }))
        return QCoreApplication::quit();
    for (auto& [record, device] : devices_)
        if (!device.isLeft) device.shown = nullptr; // nobody would hear what a meeting plays into it
}

} // namespace vela
