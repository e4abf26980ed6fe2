#include "platform/threads/MainTurn.h"

#include "platform/testing/Testing.h"

#include <QDir>
#include <QEventLoop>
#include <QFile>
#include <QRegularExpression>
#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

void run(const Block& block) {
    bool isOver = false;
    Queue::main().async(block);
    Queue::main().async([&] { isOver = true; });
    ASSERT_TRUE(testing::spinUntil([&] { return isOver; }));
}

TEST(MainTurn, TellsWhatKeepsOthersWaitingAndNoOtherWait) {
    ::testing::internal::CaptureStderr();
    run([] {
        QEventLoop loop;
        Queue::main().after(Seconds(1.1), [&] { loop.quit(); });
        loop.exec();
    });
    run([] { std::this_thread::sleep_for(std::chrono::milliseconds(120)); });
    const QString log = QString::fromStdString(::testing::internal::GetCapturedStderr());
    EXPECT_TRUE(log.contains(QRegularExpression("The main thread was busy for \\d+\\.\\d+ s: .*lambda\\(\\)#2")))
        << qPrintable(log);
    // Shorter times are the machine's own.
    EXPECT_FALSE(log.contains(QRegularExpression("busy for [^0].* s: .*lambda\\(\\)#1"))) << qPrintable(log);
}

TEST(MainTurn, EndsTheTestWhenItTouchesAFileByItself) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "The sanitizers stand where the traps would.";
#endif
    const auto look = [] { return QFile::exists(QDir::tempPath() + "/film.mov"); };
    look();
    run([&] {
        const SafeFileLook safe;
        look();
    });
    std::atomic<bool> hasLooked = false;
    run([&] {
        Queue("elsewhere").async([&] {
            look();
            hasLooked = true;
        });
    });
    EXPECT_TRUE(testing::spinUntil([&] { return hasLooked.load(); }));
    EXPECT_DEATH(run([&] { look(); }), "The main thread waits for a disk: .*film.mov");
}

} // namespace
} // namespace vela
