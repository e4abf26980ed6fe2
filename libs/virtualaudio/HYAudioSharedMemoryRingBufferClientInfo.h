#pragma once

#include "libs/virtualaudio/SharedMemoryBuffer.h"

#include <array>
#include <optional>
#include <vector>

namespace vela {

inline constexpr char HYAudioSharedMemoryRingBufferClientInfoIPCReferenceName_velaCast[] = "WirfDieHaendeInDieLuft";
constexpr int HYAudioSharedMemoryRingBufferClientInfoMaxClients = 20;

// What the application tells the driver of one virtual device: a record in shared memory of its own.
struct HYAudioSharedMemoryRingBufferClient {
    enum DeviceType : uint8_t { Capture = 0, Output = 1 };

    QByteArray name, uid; // UTF-8
    uint8_t deviceType = Output;
    double sampleRate = 0;
    bool operator==(const HYAudioSharedMemoryRingBufferClient&) const = default;

    static QByteArray recordName(const QByteArray& uid) { return "HYSMRBC_" + uid; }
    QByteArray toBytes() const;
    // None unless the bytes are a whole record: anybody may have written them.
    static std::optional<HYAudioSharedMemoryRingBufferClient> fromBytes(const QByteArray& bytes);
    // None when there is no such record, or it is damaged.
    static std::optional<HYAudioSharedMemoryRingBufferClient> read(const QByteArray& recordName);
};

// The driver's table of the virtual devices. The driver makes it; others change it while they hold the driver's lock,
// see VirtualDriverTransaction.
class HYAudioSharedMemoryRingBufferClientInfo {
public:
    using Client = HYAudioSharedMemoryRingBufferClient;
    static constexpr size_t Size = 2576;

    // None while there is no driver.
    static std::optional<HYAudioSharedMemoryRingBufferClientInfo>
    get(const QByteArray& name = HYAudioSharedMemoryRingBufferClientInfoIPCReferenceName_velaCast);

    // The functions that follow answer 0, AudioBadArgument, NoSlot or the system's error number.
    enum { NoSlot = -42 };
    // A record of the same UID is replaced.
    int addClient(const QByteArray& name, const QByteArray& uid, uint8_t deviceType, double sampleRate);
    int removeClient(const QByteArray& uid);
    int renameClient(const QByteArray& uid, const QByteArray& name);
    int setSampleRate(const QByteArray& uid, double sampleRate);

    std::vector<Client> captureDeviceList() const;

    // The names of the records, empty for free slots.
    std::array<QByteArray, HYAudioSharedMemoryRingBufferClientInfoMaxClients> slots() const;
    int32_t clientCount() const;
    // Empties the first slot with that name. False when there is none.
    bool clearSlot(const QByteArray& recordName);

private:
    explicit HYAudioSharedMemoryRingBufferClientInfo(SharedMemoryBuffer memory) : memory_(std::move(memory)) {}
    int fillSlot(const QByteArray& recordName);
    void addToCount(int32_t difference);

    SharedMemoryBuffer memory_;
};

} // namespace vela
