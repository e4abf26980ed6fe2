#include "platform/frames/PixelBuffer.h"
#include "platform/frames/PixelConversion.h"
#include "platform/frames/PixelMaker.h"
#include "platform/threads/Locks.h"

#include <atomic>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <sys/mman.h>
#include <thread>

using namespace vela;

namespace {

// A picture of coloured tiles with soft gradients, opaque.
std::shared_ptr<PixelBuffer> sample(QSize size) {
    auto buffer = PixelBuffer::create(size);
    for (int y = 0; y < size.height(); ++y) {
        auto* row = reinterpret_cast<uint32_t*>(buffer->row(y));
        for (int x = 0; x < size.width(); ++x)
            row[x] = qRgb((x / 8 * 16) & 255, (y / 8 * 24) & 255, (x / 16 + y / 16) * 12 & 255);
    }
    return buffer;
}

int largestDifference(const PixelBuffer& a, const PixelBuffer& b) {
    int largest = 0;
    for (int y = 0; y < a.height(); ++y) {
        for (int i = 0; i < a.width() * 4; ++i) largest = std::max(largest, std::abs(a.row(y)[i] - b.row(y)[i]));
    }
    return largest;
}

} // namespace

TEST(PixelBuffer, ConvertsThereAndBack) {
    struct {
        PixelFormat format;
        int tolerance; // in video range a step of colour is more than 1
    } formats[] = {{PixelFormat::BGRX, 0}, {PixelFormat::RGBA, 0}, {PixelFormat::ARGB, 0},
                   {PixelFormat::UYVY, 3}, {PixelFormat::NV12, 3}, {PixelFormat::NV12FullRange, 2}};
    for (QSize size : {QSize(64, 48), QSize(1920, 1080), QSize(33, 17), QSize(1, 1)}) {
        PixelBufferRef original = sample(size);
        for (auto [format, tolerance] : formats) {
            auto converted = convertedPixels(original, format);
            ASSERT_TRUE(converted);
            EXPECT_EQ(converted->format(), format);
            EXPECT_LE(largestDifference(*original, *PixelBuffer::bgra(converted)), tolerance)
                << size.width() << " " << uint32_t(format);
        }
    }
}

// What a display leaves in the fourth byte never becomes alpha.
TEST(PixelBuffer, HasNoTransparencyWithoutAlpha) {
    for (QSize size : {QSize(1920, 1080), QSize(33, 17)}) {
        const PixelBufferRef original = sample(size);
        const auto bare = PixelBuffer::create(size, PixelFormat::BGRX);
        for (int y = 0; y < size.height(); ++y)
            for (int i = 0; i < 4 * size.width(); ++i) bare->row(y)[i] = i % 4 == 3 ? uint8_t(y) : original->row(y)[i];
        EXPECT_TRUE(bare->attachments.opaque);
        EXPECT_EQ(PixelBuffer::image(bare), PixelBuffer::image(original));
        for (const auto format : {PixelFormat::BGRA, PixelFormat::BGRX, PixelFormat::RGBA, PixelFormat::ARGB,
                                  PixelFormat::UYVY, PixelFormat::NV12, PixelFormat::NV12FullRange}) {
            const auto converted = convertedPixels(bare, format);
            EXPECT_TRUE(converted->attachments.opaque);
            EXPECT_EQ(PixelBuffer::image(converted), PixelBuffer::image(convertedPixels(original, format)))
                << uint32_t(format);
        }
    }
}

TEST(PixelBuffer, CopiesAnOpaqueImageOnlyForItsUnusedByte) {
    QImage photo(3, 2, QImage::Format_RGB32);
    photo.fill(Qt::red);
    EXPECT_EQ(PixelBuffer::fromImage(photo)->bytes(), photo.constBits());
    reinterpret_cast<QRgb*>(photo.scanLine(1))[2] = 0x000000ff;
    const PixelBufferRef converted = PixelBuffer::fromImage(photo);
    EXPECT_EQ(PixelBuffer::image(converted).pixel(2, 1), qRgb(0, 0, 255));
    EXPECT_TRUE(converted->attachments.opaque);
}

// The colours that every player shows for these bytes.
TEST(PixelBuffer, KnowsTheMatrices) {
    struct {
        const char* matrix;
        PixelFormat format;
        uint8_t y, u, v;
        QRgb color;
    } cases[] = {
        {"601", PixelFormat::NV12, 81, 90, 240, qRgb(255, 0, 0)},
        {"709", PixelFormat::NV12, 63, 102, 240, qRgb(255, 0, 0)},
        {"709", PixelFormat::NV12, 173, 42, 26, qRgb(0, 255, 0)},
        {"601", PixelFormat::UYVY, 41, 240, 110, qRgb(0, 0, 255)},
        {"601", PixelFormat::NV12FullRange, 76, 85, 255, qRgb(255, 0, 0)},
        {"709", PixelFormat::UYVY, 235, 128, 128, qRgb(255, 255, 255)},
        {"", PixelFormat::NV12, 81, 90, 240, qRgb(255, 0, 0)}, // small pictures are 601
    };
    for (auto& [matrix, format, y, u, v, color] : cases) {
        auto buffer = PixelBuffer::create({4, 2}, format);
        buffer->attachments.yCbCrMatrix = matrix;
        for (int i = 0; i < 8; ++i) {
            if (format == PixelFormat::UYVY)
                buffer->row(0)[i] = buffer->row(1)[i] = std::array{u, y, v, y}[i % 4];
            else
                buffer->row(i / 4)[i % 4] = y, buffer->plane(1).data[i % 4] = i % 2 ? v : u;
        }
        QRgb got = PixelBuffer::image(buffer).pixel(1, 1);
        for (int shift : {0, 8, 16})
            EXPECT_NEAR(int(got >> shift & 255), int(color >> shift & 255), 2) << matrix << std::hex << got;
        auto back = PixelBuffer::create({4, 2}, format);
        back->attachments.yCbCrMatrix = matrix;
        EXPECT_TRUE(convertPixels(*PixelBuffer::bgra(buffer), *back));
        EXPECT_NEAR(back->bytes()[format == PixelFormat::UYVY ? 1 : 0], y, 1);
    }
}

TEST(PixelBuffer, MultipliesStraightAlpha) {
    auto buffer = PixelBuffer::create({2, 1}, PixelFormat::RGBA);
    const uint8_t bytes[] = {200, 100, 50, 128, 255, 255, 255, 0};
    std::memcpy(buffer->bytes(), bytes, 8);
    buffer->attachments.straightAlpha = true;
    auto pixels = PixelBuffer::bgra(buffer);
    auto* row = reinterpret_cast<const uint32_t*>(pixels->bytes());
    EXPECT_EQ(row[0], qPremultiply(qRgba(200, 100, 50, 128)));
    EXPECT_EQ(row[1], 0u);
    EXPECT_EQ(PixelBuffer::bgra(buffer), pixels); // made once
}

TEST(PixelBuffer, ASlowThreadThatConvertsItHoldsUpNobody) {
    for (const bool hasGraphics : {false, true}) {
        const auto picture = PixelBuffer::create({4, 4}, PixelFormat::NV12), slow = PixelBuffer::create({2, 2}),
                   quick = PixelBuffer::create({2, 2});
        if (hasGraphics) picture->attachments.others.insert(PixelMakerAttachment, QVariant::fromValue(PixelMaker()));
        Semaphore isAtIt, mayEnd;
        std::thread thread([&] {
            picture->derived(1, [&] {
                isAtIt.give();
                mayEnd.takeWithin(std::chrono::seconds(20));
                return slow;
            });
        });
        isAtIt.take();
        EXPECT_EQ(picture->derived(1, [&] { return quick; }), quick) << hasGraphics;
        mayEnd.give();
        thread.join();
        EXPECT_EQ(picture->derived(1, [&] { return quick; }), slow) << hasGraphics;
    }
}

TEST(PixelBuffer, RefusesWhatCannotBe) {
    EXPECT_FALSE(PixelBuffer::create({0, 5}));
    EXPECT_FALSE(PixelBuffer::create({-1, 5}));
    EXPECT_FALSE(PixelBuffer::create({1 << 30, 1 << 30}));
    uint8_t bytes[64];
    int released = 0;
    auto release = [&] { ++released; };
    EXPECT_FALSE(PixelBuffer::wrap({4, 4}, PixelFormat::BGRA, {{bytes, 4, 4, 12}}, release)); // rows too short
    EXPECT_FALSE(PixelBuffer::wrap({4, 4}, PixelFormat::NV12, {{bytes, 4, 4, 4}}, release));  // a plane missing
    EXPECT_EQ(released, 2);
    auto wrapped = PixelBuffer::wrap({4, 4}, PixelFormat::BGRA, {{bytes, 4, 4, 16}}, release);
    QImage view = PixelBuffer::image(wrapped);
    wrapped.reset();
    EXPECT_EQ(released, 2); // the view holds it
    view = {};
    EXPECT_EQ(released, 3);
}

TEST(PixelBuffer, IsSeenByOthersWhenShared) {
    PixelBufferPool pool({64, 2}, PixelFormat::BGRA, 2, true);
    for (auto buffer : {PixelBuffer::createShared({64, 2}), pool.take()}) {
        ASSERT_GE(buffer->descriptor(), 0);
        void* seen = mmap(nullptr, 512, PROT_READ, MAP_SHARED, buffer->descriptor(), 0);
        buffer->row(1)[0] = 77;
        EXPECT_EQ(static_cast<uint8_t*>(seen)[buffer->bytesPerRow()], 77);
        munmap(seen, 512);
    }
}

// What a consumer holds is never drawn over, however many pictures follow, and those take no new memory.
TEST(PixelBufferPool, KeepsWhatIsHeld) {
    PixelBufferPool pool({320, 180});
    std::vector<PixelBufferRef> held;
    for (int i = 0; i < 10; ++i) {
        auto buffer = pool.take();
        std::memset(buffer->bytes(), i, size_t(buffer->bytesPerRow()) * buffer->height());
        held.push_back(buffer);
    }
    for (int i = 0; i < 10000; ++i) std::memset(pool.take()->bytes(), 255, 320 * 4);
    EXPECT_EQ(pool.buffersAlive(), 11);
    for (int i = 0; i < 10; ++i) EXPECT_EQ(held[i]->row(0)[5], i);
    held.clear();
    pool.flush(10);
    EXPECT_EQ(pool.buffersAlive(), 11);
    pool.flush(0);
    EXPECT_EQ(pool.buffersAlive(), 2);
}

TEST(PixelBufferPool, ServesManyThreadsAndGoesBeforeItsBuffers) {
    std::vector<std::thread> threads;
    std::shared_ptr<PixelBuffer> last;
    {
        PixelBufferPool pool({64, 64});
        std::atomic<int> wrong = 0;
        for (int t = 0; t < 4; ++t) {
            threads.emplace_back([&, t] {
                for (int i = 0; i < 2000; ++i) {
                    auto buffer = pool.take();
                    std::memset(buffer->bytes(), t, 4096);
                    std::this_thread::yield();
                    if (buffer->bytes()[4095] != t) ++wrong;
                }
            });
        }
        for (auto& thread : threads) thread.join();
        EXPECT_EQ(wrong, 0);
        EXPECT_LE(pool.buffersAlive(), 4);
        last = pool.take();
    }
    last->bytes()[0] = 1;
}
