#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"

#include "platform/audio/AudioBufferList.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

namespace vela {

namespace {

constexpr size_t CountOffset = 8, FirstSlot = 16, SlotSize = 128;
constexpr size_t LongestRecord = 1 << 16;

// The head of a record; the three texts follow.
struct RecordHeader {
    double sampleRate = 0;
    uint8_t deviceType = 0;
    uint8_t reserved[7] = {};
    struct Text {
        uint64_t offset = 0, length = 0; // with the zero at its end
    } uid, name, recordName;
};
static_assert(sizeof(RecordHeader) == 64);

std::optional<QByteArray> textAt(const QByteArray& bytes, const RecordHeader::Text& text) {
    const auto size = uint64_t(bytes.size());
    if (text.length < 1 || text.length > size || text.offset > size - text.length) return {};
    const char* begin = bytes.constData() + text.offset;
    const size_t length = text.length - 1;
    if (begin[length] != 0 || strnlen(begin, length) != length) return {};
    return QByteArray(begin, qsizetype(length));
}

} // namespace

QByteArray HYAudioSharedMemoryRingBufferClient::toBytes() const {
    const QByteArray record = recordName(uid);
    RecordHeader header;
    header.sampleRate = sampleRate;
    header.deviceType = deviceType;
    uint64_t end = sizeof header;
    const auto place = [&end](const QByteArray& text) {
        const RecordHeader::Text place{end, uint64_t(text.size()) + 1};
        end += place.length;
        return place;
    };
    header.name = place(name);
    header.uid = place(uid);
    header.recordName = place(record);
    return QByteArray(reinterpret_cast<const char*>(&header), sizeof header) + name + '\0' + uid + '\0' + record + '\0';
}

std::optional<HYAudioSharedMemoryRingBufferClient>
HYAudioSharedMemoryRingBufferClient::fromBytes(const QByteArray& bytes) {
    RecordHeader header;
    if (size_t(bytes.size()) < sizeof header) return {};
    std::memcpy(&header, bytes.constData(), sizeof header);
    const auto name = textAt(bytes, header.name), uid = textAt(bytes, header.uid);
    const bool isValid = name && uid && !uid->isEmpty() && std::isfinite(header.sampleRate) && header.sampleRate > 0 &&
                         header.deviceType <= Output;
    if (!isValid) return {};
    return HYAudioSharedMemoryRingBufferClient{*name, *uid, header.deviceType, header.sampleRate};
}

std::optional<HYAudioSharedMemoryRingBufferClient>
HYAudioSharedMemoryRingBufferClient::read(const QByteArray& recordName) {
    SharedMemoryBuffer memory;
    if (getSharedMemoryBuffer_POSIX(memory, recordName) != 0) return {};
    QByteArray bytes(qsizetype(std::min(memory.size(), LongestRecord)), 0);
    return memory.read(0, bytes.data(), size_t(bytes.size())) ? fromBytes(bytes) : std::nullopt;
}

std::optional<HYAudioSharedMemoryRingBufferClientInfo>
HYAudioSharedMemoryRingBufferClientInfo::get(const QByteArray& name) {
    SharedMemoryBuffer memory;
    if (getSharedMemoryBuffer_POSIX(memory, name) != 0 || memory.size() < Size) return {};
    return HYAudioSharedMemoryRingBufferClientInfo(std::move(memory));
}

// Slots

std::array<QByteArray, HYAudioSharedMemoryRingBufferClientInfoMaxClients>
HYAudioSharedMemoryRingBufferClientInfo::slots() const {
    std::array<QByteArray, HYAudioSharedMemoryRingBufferClientInfoMaxClients> names;
    char slot[SlotSize];
    for (size_t i = 0; i < names.size(); ++i)
        if (memory_.read(FirstSlot + i * SlotSize, slot, SlotSize))
            names[i] = QByteArray(slot, qsizetype(strnlen(slot, SlotSize - 1)));
    return names;
}

int HYAudioSharedMemoryRingBufferClientInfo::fillSlot(const QByteArray& recordName) {
    const QByteArray name = recordName.left(SlotSize - 1);
    const auto names = slots();
    auto slot = std::find(names.begin(), names.end(), name);
    if (slot == names.end()) slot = std::find(names.begin(), names.end(), QByteArray());
    if (slot == names.end()) return NoSlot;
    const size_t offset = FirstSlot + size_t(slot - names.begin()) * SlotSize;
    return memory_.write(offset, name.constData(), size_t(name.size()) + 1) ? 0 : reportSystemError("pwrite");
}

bool HYAudioSharedMemoryRingBufferClientInfo::clearSlot(const QByteArray& recordName) {
    const auto names = slots();
    const auto slot = std::find(names.begin(), names.end(), recordName.left(SlotSize - 1));
    if (slot == names.end()) return false;
    const char empty[SlotSize] = {};
    memory_.write(FirstSlot + size_t(slot - names.begin()) * SlotSize, empty, SlotSize);
    addToCount(-1);
    return true;
}

int32_t HYAudioSharedMemoryRingBufferClientInfo::clientCount() const {
    int32_t count = 0;
    memory_.read(CountOffset, &count, sizeof count);
    return count;
}

void HYAudioSharedMemoryRingBufferClientInfo::addToCount(int32_t difference) {
    const int32_t count = int32_t(uint32_t(clientCount()) + uint32_t(difference));
    memory_.write(CountOffset, &count, sizeof count);
}

// Clients

int HYAudioSharedMemoryRingBufferClientInfo::addClient(const QByteArray& name, const QByteArray& uid,
                                                       uint8_t deviceType, double sampleRate) {
    if (uid.isEmpty() || !(sampleRate > 0)) return AudioBadArgument;
    const QByteArray record = Client::recordName(uid), bytes = Client{name, uid, deviceType, sampleRate}.toBytes();
    SharedMemoryBuffer memory;
    if (const int error = createSharedMemoryBuffer_POSIX(memory, size_t(bytes.size()), record)) {
        printf("Allocating shared memory client info failed with error: %d\n", error);
        return error;
    }
    memory.write(0, bytes.constData(), size_t(bytes.size()));
    if (const int error = fillSlot(record)) {
        printf("Add client failed with error: %d\n", error);
        return error;
    }
    addToCount(1);
    return 0;
}

int HYAudioSharedMemoryRingBufferClientInfo::removeClient(const QByteArray& uid) {
    const QByteArray record = Client::recordName(uid);
    SharedMemoryBuffer memory;
    if (uid.isEmpty() || getSharedMemoryBuffer_POSIX(memory, record) != 0) return AudioBadArgument;
    if (const int error = destroySharedMemoryBuffer_POSIX(record)) return error;
    clearSlot(record);
    return 0;
}

int HYAudioSharedMemoryRingBufferClientInfo::renameClient(const QByteArray& uid, const QByteArray& name) {
    const auto client = Client::read(Client::recordName(uid));
    if (!client) return AudioBadArgument;
    if (const int error = removeClient(uid)) return error;
    return addClient(name, uid, client->deviceType, client->sampleRate);
}

int HYAudioSharedMemoryRingBufferClientInfo::setSampleRate(const QByteArray& uid, double sampleRate) {
    SharedMemoryBuffer memory;
    if (!(sampleRate > 0) || getSharedMemoryBuffer_POSIX(memory, Client::recordName(uid)) != 0) return AudioBadArgument;
    return memory.write(offsetof(RecordHeader, sampleRate), &sampleRate, sizeof sampleRate)
               ? 0
               : reportSystemError("pwrite");
}

std::vector<HYAudioSharedMemoryRingBufferClient> HYAudioSharedMemoryRingBufferClientInfo::captureDeviceList() const {
    std::vector<Client> devices;
    for (const auto& record : slots()) {
        const auto client = record.isEmpty() ? std::nullopt : Client::read(record);
        if (client && client->deviceType == Client::Capture) devices.push_back(*client);
    }
    return devices;
}

} // namespace vela
