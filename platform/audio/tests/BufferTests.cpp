#include "platform/testing/Signals.h"

#include "platform/audio/AudioBlockBuffer.h"
#include "platform/audio/HYAudioRingBuffer.h"
#include "platform/testing/traps/RealtimeTraps.h"
#include "platform/threads/Realtime.h"

#include <gtest/gtest.h>
#include <thread>

using namespace vela;
using namespace vela::testing;

namespace {

OwnedAudioBufferList numberedList(uint32_t channels, uint32_t frames, int64_t time) {
    auto list = makeAudioBufferList(channels, frames);
    for (uint32_t i = 0; i < channels; ++i)
        for (uint32_t f = 0; f < frames; ++f) (*list)[i].samples()[f] = numbered(double(time + f), i);
    return list;
}

struct RingDisposer {
    void operator()(HYAudioRingBuffer* ring) const { HYAudioRingBufferDispose(ring); }
};
using Ring = std::unique_ptr<HYAudioRingBuffer, RingDisposer>;

std::pair<int64_t, int64_t> boundsOf(const Ring& ring) {
    int64_t start = -1, end = -1;
    HYAudioRingBufferGetTimeBounds(ring.get(), &start, &end);
    return {start, end};
}

} // namespace

TEST(AudioBufferList, LiesInOnePiece) {
    const OwnedAudioBufferList list(AudioBufferListCreate(2, 1, 100));
    EXPECT_EQ(list->count, 2u);
    for (const auto& buffer : *list) {
        EXPECT_EQ(buffer.byteSize, 128u);
        EXPECT_EQ(uintptr_t(buffer.data) % 64, 0u);
    }
    EXPECT_EQ((*list)[1].samples() - (*list)[0].samples(), 32);
    EXPECT_FALSE(AudioBufferListCreate(2, 0, 100));
    EXPECT_FALSE(AudioBufferListCreate(UINT32_MAX, UINT32_MAX, UINT32_MAX));
}

TEST(HYAudioRingBuffer, KeepsTheLastFramesByTheirTime) {
    const Ring large(HYAudioRingBufferCreate(2, 4, 480000));
    EXPECT_EQ(large->capacityFrames, 524288);
    const Ring ring(HYAudioRingBufferCreate(2, 4, 4095));
    ASSERT_EQ(ring->capacityFrames, 4096);
    const auto store = [&](int64_t time, uint32_t frames) {
        return HYAudioRingBufferStore(ring.get(), numberedList(2, frames, time).get(), frames, time);
    };
    const auto expect = [&](int64_t time, uint32_t frames, bool isSilent = false) {
        const auto output = makeAudioBufferList(2, frames);
        ASSERT_EQ(HYAudioRingBufferFetch(ring.get(), output.get(), frames, time), 0);
        for (uint32_t f = 0; f < frames; ++f)
            ASSERT_EQ((*output)[1].samples()[f], isSilent ? 0 : numbered(double(time + f), 1)) << time + f;
    };
    EXPECT_EQ(store(0, 512), 0);
    EXPECT_EQ(store(1024, 512), 0);
    EXPECT_EQ(boundsOf(ring), std::pair(int64_t(0), int64_t(1536)));
    expect(0, 512);
    expect(512, 512, true);
    expect(1024, 512);
    for (int64_t time = 1536; time < 20000; time += 500)
        EXPECT_EQ(store(time, 500), 0); // over the seam, again and again
    const auto [start, end] = boundsOf(ring);
    EXPECT_EQ(end - start, 4096);
    expect(start, 4096);
    EXPECT_EQ(store(500, 100), 0) << "time goes back";
    EXPECT_EQ(boundsOf(ring), std::pair(int64_t(500), int64_t(600)));
    EXPECT_EQ(store(600, 4096), 0);
    expect(600, 4096);
    EXPECT_EQ(store(600, 4097), HYAudioRingBufferTooMuch);
    EXPECT_EQ(HYAudioRingBufferStore(ring.get(), numberedList(1, 100, 4696).get(), 100, 4696), 0);
    const auto both = makeAudioBufferList(2, 100);
    EXPECT_EQ(HYAudioRingBufferFetch(ring.get(), both.get(), 100, 4696), 0);
    EXPECT_EQ((*both)[1].samples()[7], numbered(4703)) << "one channel fills all";
}

TEST(HYAudioRingBuffer, SaysHowFarOffARangeIs) {
    const Ring ring(HYAudioRingBufferCreate(1, 4, 1000));
    HYAudioRingBufferStore(ring.get(), numberedList(1, 1, 149).get(), 1, 149);
    HYAudioRingBufferClear(ring.get());
    HYAudioRingBufferStore(ring.get(), numberedList(1, 1024, 0).get(), 1024, 0);
    HYAudioRingBufferStore(ring.get(), numberedList(1, 150, 1024).get(), 150, 1024); // 150 to 1174
    struct {
        int64_t start, end;
        int32_t result;
    } cases[] = {{150, 1174, 0}, {100, 200, -1}, {50, 100, -2}, {1100, 1200, 1}, {1200, 1300, 2}, {100, 1200, 3}};
    for (auto [start, end, result] : cases)
        EXPECT_EQ(HYAudioRingBufferCheckTimeBounds(ring.get(), start, end), result) << start;
    EXPECT_EQ(HYAudioRingBufferFetch(nullptr, nullptr, 1, 0), -50);
}

TEST(HYAudioRingBuffer, ServesReadersWhileItIsWritten) {
    const Ring ring(HYAudioRingBufferCreate(2, 4, 65535));
    std::atomic<bool> done{false};
    std::atomic<int> wrong{0}, fetched{0};
    std::vector<std::thread> readers;
    for (int i = 0; i < 2; ++i)
        readers.emplace_back([&] {
            const auto output = makeAudioBufferList(2, 300);
            while (!done) {
                int64_t end = 0;
                if (HYAudioRingBufferGetTimeBounds(ring.get(), nullptr, &end) || end < 300) continue;
                if (HYAudioRingBufferFetch(ring.get(), output.get(), 300, end - 300)) continue;
                for (uint32_t f = 0; f < 300; ++f)
                    wrong += (*output)[1].samples()[f] != numbered(double(end - 300 + f), 1);
                ++fetched;
            }
        });
    for (int64_t time = 0; time < 2'000'000 || fetched < 100; time += 512)
        HYAudioRingBufferStore(ring.get(), numberedList(2, 512, time).get(), 512, time);
    done = true;
    for (auto& reader : readers) reader.join();
    EXPECT_EQ(wrong, 0);
}

TEST(AudioBlockBuffer, PassesBlocksInOrder) {
    AudioBlockBuffer buffer(282624);
    ASSERT_TRUE(buffer.isValid());
    EXPECT_FALSE(buffer.write(*numberedList(2, 40000, 0), 40000, at(0)));
    EXPECT_TRUE(buffer.write(*numberedList(2, 500, 0), 500, at(0)));
    EXPECT_TRUE(buffer.write(*numberedList(1, 500, 500), 500, at(700)));
    EXPECT_EQ(buffer.storedFrames(), 1000u);

    AudioBlockBuffer::Block block;
    ASSERT_TRUE(buffer.peek(block));
    EXPECT_EQ(block.frames, 500u);
    buffer.consume(100);
    ASSERT_TRUE(buffer.peek(block));
    EXPECT_EQ(block.time.sampleTime, 100);
    EXPECT_EQ(block.channel(1)[0], numbered(100, 1));

    const auto output = makeAudioBufferList(2, 1000);
    AudioTimeStamp time;
    EXPECT_EQ(buffer.read(output.get(), 1000, &time), 900u);
    EXPECT_EQ(time.sampleTime, 100);
    for (uint32_t f = 0; f < 900; ++f) {
        ASSERT_EQ((*output)[0].samples()[f], numbered(100 + f, 0));
        ASSERT_EQ((*output)[1].samples()[f], numbered(100 + f, f < 400 ? 1 : 0)) << "a mono block fills both";
    }
    EXPECT_FALSE(buffer.peek(block));

    buffer.write(*numberedList(2, 500, 0), 500, at(0));
    buffer.requestClear();
    buffer.write(*numberedList(2, 300, 500), 300, at(500));
    ASSERT_TRUE(buffer.peek(block));
    EXPECT_EQ(block.time.sampleTime, 500);
    EXPECT_EQ(buffer.storedFrames(), 300u);
}

TEST(AudioBlockBuffer, LosesNothingBetweenThreads) {
    AudioBlockBuffer buffer(100000);
    constexpr int64_t Total = 3'000'000;
    std::thread writer([&] {
        for (int64_t time = 0, n = 1; time < Total; n = n * 7 % 1021) {
            const auto frames = uint32_t(n);
            const auto list = numberedList(2, frames, time);
            while (!buffer.write(*list, frames, at(double(time)))) std::this_thread::yield();
            time += frames;
        }
    });
    const auto output = makeAudioBufferList(2, 512);
    int wrong = 0;
    RealtimeTraps traps;
    for (int64_t time = 0; time < Total;) {
        uint32_t count = 0;
        {
            RealtimeScope scope;
            count = buffer.read(output.get(), 512);
        }
        for (uint32_t f = 0; f < count; ++f) wrong += (*output)[1].samples()[f] != numbered(double(time + f), 1);
        time += count;
        if (!count) std::this_thread::yield();
    }
    writer.join();
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(traps.total(), 0) << traps.first();
}
