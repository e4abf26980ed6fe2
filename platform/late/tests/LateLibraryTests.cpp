#include "late/LateLibrary.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <thread>
#include <zlib.h>

using namespace vela;

// The library's headers are the system's, its functions are ours until the first call.
TEST(LateLibrary, FirstCallsPassAllArguments) {
    const QTemporaryDir folder;
    const QByteArray path = folder.filePath("text.gz").toLocal8Bit();
    const gzFile written = gzopen(path, "wb");
    ASSERT_TRUE(written);
    gzprintf(written, "%d %s %.2f %d %d %d %.1f %.1f", 1, "two", 3.25, 4, 5, 6, 7.5, -8.5);
    EXPECT_EQ(gzclose(written), Z_OK);

    char text[100] = {};
    const gzFile read = gzopen(path, "rb");
    EXPECT_GT(gzread(read, text, sizeof text - 1), 0);
    gzclose(read);
    EXPECT_STREQ(text, "1 two 3.25 4 5 6 7.5 -8.5");
}

TEST(LateLibrary, SeveralThreadsMayCallFirst) {
    std::atomic<int> right = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] { right += crc32(0, reinterpret_cast<const Bytef*>("123456789"), 9) == 0xcbf43926; });
    openLateLibraries();
    threads.clear();
    EXPECT_EQ(right, 8);
}
