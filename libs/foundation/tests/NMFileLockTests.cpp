#include "libs/foundation/NMFileLock.h"

#include <QTemporaryFile>
#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <thread>

namespace vela {

TEST(NMFileLock, KeepsOthersOutUntilItGoes) {
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    auto first = std::make_unique<NMFileLock>(file.fileName());
    std::atomic<bool> isHeld = false;
    std::thread other([&] {
        NMFileLock second(file.fileName());
        isHeld = true;
        EXPECT_TRUE(second.tryLock());
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_FALSE(isHeld);
    first.reset();
    other.join();
    EXPECT_TRUE(isHeld);
}

TEST(NMFileLock, LetsGoAndTriesAgain) {
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    NMFileLock lock(file.fileName());
    lock.unlock();
    std::thread([&] { NMFileLock(file.fileName()); }).join();
    EXPECT_TRUE(lock.tryLock());
}

TEST(NMFileLock, DoesNothingWithoutAFile) {
    NMFileLock lock(QStringLiteral("/nowhere/at/all"));
    EXPECT_FALSE(lock.tryLock());
    lock.lock();
    lock.unlock();
}

} // namespace vela
