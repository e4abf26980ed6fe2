#include "libs/virtualaudio/HYAudioSharedMemoryRingBuffer.h"
#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"
#include "libs/virtualaudio/HYAudioVirtualDriverComLink.h"
#include "libs/virtualaudio/HYSharedSemaphore.h"
#include "platform/testing/Testing.h"

#include <cstring>
#include <gtest/gtest.h>
#include <unistd.h>

using namespace vela;
using namespace vela::testing;
using Client = HYAudioSharedMemoryRingBufferClient;
using Table = HYAudioSharedMemoryRingBufferClientInfo;

namespace {

class DriverTable : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(createSharedMemoryBuffer_POSIX(memory, Table::Size, name), 0);
        table = Table::get(name);
        ASSERT_TRUE(table);
    }
    void TearDown() override {
        for (const auto& record : table->slots())
            if (!record.isEmpty()) destroySharedMemoryBuffer_POSIX(record);
        destroySharedMemoryBuffer_POSIX(name);
    }

    const QByteArray name = "table";
    SharedMemoryBuffer memory;
    std::optional<Table> table;
};

// A ring of one stereo buffer with as many frames, and what lies in it.
struct Ring {
    explicit Ring(uint32_t capacity) {
        layout.capacityFrames = capacity;
        layout.bytesPerFrame = 8;
        buffer = {2, capacity * 8};
    }
    ~Ring() { destroySharedMemoryBuffer_POSIX("ring"); }

    std::unique_ptr<HYAudioSharedMemoryRingBuffer> open(size_t missingBytes = 0) {
        EXPECT_EQ(createSharedMemoryBuffer_POSIX(memory, sizeof layout + sizeof buffer + buffer.byteSize, "ring"), 0);
        memory.write(0, &layout, sizeof layout);
        memory.write(sizeof layout + layout.ownBytes, &buffer, sizeof buffer);
        EXPECT_EQ(ftruncate(memory.descriptor(), off_t(memory.size() - missingBytes)), 0);
        return HYAudioSharedMemoryRingBuffer::get("ring");
    }
    // The left samples.
    std::vector<float> samples() const {
        std::vector<float> both(size_t(layout.capacityFrames) * 2), left;
        memory.read(sizeof layout + sizeof buffer, both.data(), both.size() * sizeof(float));
        for (size_t i = 0; i < both.size(); i += 2) left.push_back(both[i]);
        return left;
    }

    AudioRingLayout layout;
    AudioRingLayout::Buffer buffer;
    SharedMemoryBuffer memory;
};

} // namespace

TEST(DriverRecord, IsLaidOutAsAgreed) {
    const Client client{"0123456789", "velaCast:01234567890", Client::Output, 44100};
    const QByteArray bytes = client.toBytes();
    ASSERT_EQ(bytes.size(), 125);
    const auto number = [&](int offset) {
        uint64_t value;
        std::memcpy(&value, bytes.constData() + offset, sizeof value);
        return value;
    };
    EXPECT_EQ(bytes[8], 1);
    EXPECT_EQ(number(16), 75u);
    EXPECT_EQ(number(24), 21u);
    EXPECT_EQ(number(32), 64u);
    EXPECT_EQ(number(40), 11u);
    EXPECT_EQ(number(48), 96u);
    EXPECT_EQ(number(56), 29u);
    EXPECT_EQ(Client::fromBytes(bytes), client);
}

TEST(DriverRecord, IsRefusedWhenDamaged) {
    const QByteArray whole = Client{"Name", "velaCast:1", Client::Output, 48000}.toBytes();
    const auto with = [&](int offset, uint64_t value) {
        QByteArray bytes = whole;
        std::memcpy(bytes.data() + offset, &value, sizeof value);
        return bytes;
    };
    const QByteArray damaged[] = {QByteArray(),
                                  whole.left(63),
                                  whole.left(whole.size() / 2),
                                  with(16, UINT64_MAX),
                                  with(16, UINT64_MAX - 5),
                                  with(24, UINT64_MAX),
                                  with(24, 0),
                                  with(24, 7),  // no zero at its end
                                  with(40, 16), // one inside
                                  with(0, 0),
                                  with(0, 0x7ff8000000000000)}; // no number
    for (const auto& bytes : damaged) EXPECT_FALSE(Client::fromBytes(bytes)) << bytes.toHex(' ').toStdString();
}

TEST_F(DriverTable, HoldsTwentyClients) {
    EXPECT_EQ(table->addClient("Mic", "a", Client::Capture, 0), AudioBadArgument);
    for (int i = 0; i < 20; ++i)
        EXPECT_EQ(table->addClient("Mic", QByteArray::number(i), i % 2 ? Client::Capture : Client::Output, 48000), 0);
    EXPECT_EQ(table->addClient("Mic", "20", Client::Capture, 48000), Table::NoSlot);
    EXPECT_EQ(table->clientCount(), 20);
    EXPECT_EQ(table->captureDeviceList().size(), 10u);
    destroySharedMemoryBuffer_POSIX(Client::recordName("20"));

    EXPECT_EQ(table->renameClient("3", "Zoë's"), 0);
    EXPECT_EQ(table->setSampleRate("3", 44100), 0);
    const Client renamed{"Zoë's", "3", Client::Capture, 44100};
    EXPECT_EQ(table->captureDeviceList()[1], renamed);
    EXPECT_EQ(table->removeClient("3"), 0);
    EXPECT_EQ(table->removeClient("3"), AudioBadArgument);
    EXPECT_EQ(table->clientCount(), 19);
    EXPECT_TRUE(table->slots()[3].isEmpty());
}

TEST(DriverRing, StoresWhereTheDriverLooks) {
    struct {
        uint64_t counter;
        std::vector<float> expected;
    } cases[] = {
        {5, {0, 0, 0, 0, 0, 1, 2, 3, 4, 5}}, {10, {0, 1, 2, 3, 4, 5, 0, 0, 0, 0}}, {7, {4, 5, 0, 0, 0, 0, 0, 1, 2, 3}}};
    float samples[] = {1, 0, 2, 0, 3, 0, 4, 0, 5, 0};
    AudioBuffer buffer{2, sizeof samples, samples};
    for (const auto& [counter, expected] : cases) {
        Ring ring(10);
        ring.layout.writeCounter = counter;
        const auto opened = ring.open();
        ASSERT_TRUE(opened);
        EXPECT_EQ(opened->store({1, &buffer}, 5, opened->writeCounter()), 0);
        EXPECT_EQ(ring.samples(), expected);
        EXPECT_EQ(opened->writeCounter(), counter + 5);
    }
}

TEST(DriverRing, TakesNothingThatDoesNotFit) {
    Ring ring(4);
    const auto opened = ring.open();
    ASSERT_TRUE(opened);
    float samples[10] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
    AudioBuffer stereo{2, sizeof samples, samples}, mono{1, sizeof samples, samples}, few{2, 8, samples};
    AudioBuffer two[] = {stereo, stereo};
    EXPECT_EQ(opened->store({1, &stereo}, 5, 0), AudioBadArgument);
    EXPECT_EQ(opened->store({1, &stereo}, 0, 0), AudioBadArgument);
    EXPECT_EQ(opened->store({1, &mono}, 2, 0), AudioBadArgument);
    EXPECT_EQ(opened->store({1, &few}, 2, 0), AudioBadArgument);
    EXPECT_EQ(opened->store({2, two}, 2, 0), AudioBadArgument);
    EXPECT_EQ(opened->writeCounter(), 0u);
    EXPECT_EQ(ring.samples(), std::vector<float>(4));
}

TEST(DriverRing, IsNotOpenedWhenDamaged) {
    const std::function<void(Ring&)> damages[] = {
        [](Ring& ring) { ring.layout.capacityFrames = 1; },          [](Ring& ring) { ring.layout.capacityFrames = 5; },
        [](Ring& ring) { ring.layout.capacityFrames = UINT32_MAX; }, [](Ring& ring) { ring.layout.bytesPerFrame = 0; },
        [](Ring& ring) { ring.layout.bytesPerFrame = UINT32_MAX; },  [](Ring& ring) { ring.layout.bufferCount = 0; },
        [](Ring& ring) { ring.layout.bufferCount = UINT32_MAX; },    [](Ring& ring) { ring.layout.ownBytes = 8; },
        [](Ring& ring) { ring.layout.ownBytes = UINT64_MAX - 3; }};
    for (const auto& damage : damages) {
        Ring ring(4);
        damage(ring);
        EXPECT_FALSE(ring.open()) << &damage - damages;
    }
    EXPECT_FALSE(Ring(4).open(1));
    EXPECT_FALSE(Ring(4).open(100));
}

TEST(DriverSemaphore, IsFreeAgainAfterAReset) {
    const QByteArray name = "turn";
    HYSharedSemaphoreCreate(name);
    ASSERT_EQ(HYSharedSemaphoreWait(name), 0);
    EXPECT_EQ(HYSharedSemaphoreReset(name), -1); // it was taken
    EXPECT_EQ(HYSharedSemaphoreReset(name), 0);
    EXPECT_EQ(HYSharedSemaphoreWait(name), 0);
    EXPECT_EQ(HYSharedSemaphorePost(name), 0);
    HYSharedSemaphoreCreate(name);
    HYSharedSemaphoreDestroy(name);
    ::testing::internal::CaptureStderr();
    EXPECT_EQ(HYSharedSemaphoreReset(name), ENOENT);
    EXPECT_EQ(::testing::internal::GetCapturedStderr(), "") << "at each launch";
    ::testing::internal::CaptureStderr();
    EXPECT_EQ(HYSharedSemaphoreWait(name), ENOENT);
    EXPECT_EQ(::testing::internal::GetCapturedStderr(), "sem_open: No such file or directory\n");
}

TEST(DriverComLink, ReachesThoseWhoObserve) {
    std::atomic<int> calls{0}, others{0};
    auto token =
        HYAudioVirtualDriverComLink_RegisterCallbackForNotification("One", [&](const QString& name, pid_t from) {
            if (name == "One" && from == getpid()) ++calls;
        });
    const auto other = HYAudioVirtualDriverComLink_RegisterCallbackForNotification("Two", [&](auto&&...) { ++others; });
    HYAudioVirtualDriverComLink_PostNotification("One");
    EXPECT_TRUE(spinUntil([&] { return calls == 1; }));
    token.reset();
    HYAudioVirtualDriverComLink_PostNotification("One");
    HYAudioVirtualDriverComLink_PostNotification("Two");
    EXPECT_TRUE(spinUntil([&] { return others == 1; }));
    EXPECT_EQ(calls, 1);
}

TEST(SharedMemory, IsEachUsersOwn) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can be two users";
    SharedMemoryBuffer first, second;
    ASSERT_EQ(createSharedMemoryBuffer_POSIX(first, 100, "table"), 0);
    ASSERT_EQ(seteuid(65534), 0);
    EXPECT_EQ(findSharedMemoryBuffer(second, "table"), ENOENT);
    EXPECT_EQ(createSharedMemoryBuffer_POSIX(second, 200, "table"), 0);
    EXPECT_EQ(destroySharedMemoryBuffer_POSIX("table"), 0);
    ASSERT_EQ(seteuid(0), 0);
    EXPECT_EQ(findSharedMemoryBuffer(first, "table"), 0);
    EXPECT_EQ(first.size(), 100u);
    ASSERT_EQ(fchown(first.descriptor(), 65534, 65534), 0); // as if the other had taken our name
    EXPECT_EQ(findSharedMemoryBuffer(first, "table"), EACCES);
    destroySharedMemoryBuffer_POSIX("table");
}
