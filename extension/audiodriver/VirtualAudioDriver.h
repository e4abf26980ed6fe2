#pragma once

#include "extension/audiodriver/SoundServerModules.h"
#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"
#include "platform/threads/Queue.h"

#include <QTimer>
#include <map>

class QSocketNotifier;

namespace vela {

class AudioRingReader;
class FileDescriptor;
class ShownDevice;

// Keeps the table of virtual devices, lends its lock, and shows each device in the sound server. Output devices go when
// the process that added them does, and nobody records them any more; capture devices are the user's, and come back
// with the next driver. Whatever it reads may be damaged.
//
// It lives on the main thread.
class VirtualAudioDriver {
public:
    VirtualAudioDriver();
    ~VirtualAudioDriver();

    // False when another driver runs, the system gives no shared memory, or `application` has ended: the process that
    // wants the driver, if one is known. From then on the event loop ends with the last application, or once nobody
    // records its devices any more.
    bool start(pid_t application = 0);

private:
    using Client = HYAudioSharedMemoryRingBufferClient;
    using Table = HYAudioSharedMemoryRingBufferClientInfo;
    struct Device {
        Client client;
        std::unique_ptr<AudioRingReader> ring; // outputs
        std::unique_ptr<ShownDevice> shown;
        bool awaitsName = false; // it is still shown by the former one
        bool isLeft = false;     // it is no longer in the table, but still recorded
    };
    struct Process {
        std::unique_ptr<FileDescriptor> descriptor;
        std::unique_ptr<QSocketNotifier> notifier;
    };

    bool becomeTheOnlyOne();
    bool openTable();
    void observe(const QString& name, void (VirtualAudioDriver::*handler)(pid_t));
    void applicationSignalled(pid_t process);
    void lockRequested(pid_t process);
    void releaseRequested(pid_t process);

    // Has a process watched until it ends. False when it has.
    bool watch(pid_t process);
    void processEnded(pid_t process);
    void removeClientsOfEnded();
    // Brings the devices into line with the table. New ones belong to `process`.
    void update(pid_t process);
    void show(const QByteArray& record, const Client& client);
    bool hasOutputs() const;
    void passSound();
    void endWithoutApplication();

    std::unique_ptr<FileDescriptor> singleInstance_;
    SharedMemoryBuffer memory_;
    std::optional<Table> table_;
    std::array<QByteArray, HYAudioSharedMemoryRingBufferClientInfoMaxClients> slots_; // as they were last
    pid_t lockedBy_ = 0;
    std::map<pid_t, Process> processes_;
    std::unique_ptr<SoundServerModules> server_;
    std::map<QByteArray, Device> devices_; // by record
    QTimer soundTimer_;
    const Queue saving_{QStringLiteral("velaCast:SavedDevices")};
    std::vector<Token> observations_;
    const std::shared_ptr<VirtualAudioDriver*> self_ = std::make_shared<VirtualAudioDriver*>(this);
};

} // namespace vela
