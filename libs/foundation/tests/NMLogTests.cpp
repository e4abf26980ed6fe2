#include "libs/foundation/NMLog.h"

#include "libs/foundation/NMLogSniffer.h"
#include "platform/data/Files.h"
#include "platform/threads/Queue.h"

#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <barrier>
#include <csignal>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>

namespace vela {
namespace {

using ::testing::AllOf, ::testing::EndsWith, ::testing::HasSubstr, ::testing::Not;

// The capture lasts as long as the process, so tests of it run in processes of their own: `EXPECT_EXIT` starts this
// program again, and the folder must be the same there.
class NMLogTest : public ::testing::Test {
protected:
    NMLogTest() {
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        if (qEnvironmentVariableIsEmpty("VELA_LOG_TEST")) {
            qputenv("VELA_LOG_TEST", folder_.path().toUtf8());
            isParent_ = true;
        }
        path = qEnvironmentVariable("VELA_LOG_TEST") + "/Logs/velaCast.log";
    }
    ~NMLogTest() override {
        if (isParent_) qunsetenv("VELA_LOG_TEST");
    }
    QByteArray content() const { return readFile(path).valueOr({}); }
    void fill(const QByteArray& data) const {
        ASSERT_TRUE(QDir().mkpath(QFileInfo(path).path()) && writeFileAtomically(path, data));
    }

    QString path;

private:
    QTemporaryDir folder_;
    bool isParent_ = false;
};

constexpr int Writers = 8, Lines = 4096; // of 64 bytes: 2 MiB

void dieInABurst(const QString& path) {
    int ends[2]; // a terminal that takes nothing
    if (pipe(ends) != 0 || dup2(ends[1], STDERR_FILENO) < 0 || !NMLogOpen(path)) _exit(1);
    const Queue queue("throws");
    std::barrier allWritten(Writers);
    std::vector<std::thread> threads;
    for (int t = 0; t < Writers; ++t)
        threads.emplace_back([&, t] {
            for (int i = 0; i < Lines; ++i) {
                if (t == 0 && i == Lines / 2) queue.async([] { throw std::runtime_error("caught on a queue"); });
                if (t == 1 && i == Lines / 2 && system("echo from a child process >&2") != 0) _exit(2);
                if (t == 2 && i == Lines / 2) psignal(SIGUSR1, "a C library");
                fprintf(stderr, "from thread %d:%04d %042d\n", t, i, 0);
            }
            queue.sync([] {});
            allWritten.arrive_and_wait();
            if (t == 5) throw std::runtime_error("nobody catches this");
            pause();
        });
    for (auto& thread : threads) thread.join();
}

TEST_F(NMLogTest, HasEverythingWhenTheProcessDiesInABurst) {
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EXIT(dieInABurst(path), ::testing::KilledBySignal(SIGABRT), "");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    const QString log = QString::fromUtf8(content());
    std::vector<int> next(Writers, 0);
    static const QRegularExpression line("thread (\\d):(\\d{4}) 0+\n");
    for (auto matches = line.globalMatch(log); matches.hasNext();) {
        const auto match = matches.next();
        EXPECT_EQ(match.capturedView(2).toInt(), next[size_t(match.capturedView(1).toInt())]++);
    }
    EXPECT_EQ(next, std::vector<int>(Writers, Lines));
    EXPECT_TRUE(log.contains("from a child process\n"));
    EXPECT_TRUE(log.contains("a C library: User defined signal 1\n"));
    EXPECT_TRUE(log.contains("Exception in throws: std::runtime_error: caught on a queue"));
    EXPECT_TRUE(log.contains("Terminating due to uncaught exception on background thread:\n\n"
                             "std::runtime_error: nobody catches this\n\n"));
    EXPECT_TRUE(log.contains("vela_foundation_tests(+0x")) << "no call stack";
}

TEST_F(NMLogTest, HasTheReasonWhenTheMainThreadDies) {
    const auto fail = [] { throw std::runtime_error("nobody catches this"); };
    const auto die = [&]() noexcept {
        NMLogOpen(path);
        fail();
    };
    EXPECT_EXIT(die(), ::testing::KilledBySignal(SIGABRT),
                "terminate called after throwing"); // the handler before ours
    EXPECT_TRUE(
        content().contains("Terminating due to uncaught exception:\n\nstd::runtime_error: nobody catches this"));
}

int overflowStack(int depth) {
    volatile char room[1024] = {};
    return depth < 0 ? 0 : overflowStack(depth + 1) + room[0];
}

TEST_F(NMLogTest, HasTheLastLinesBeforeACrash) {
    const std::pair<const char*, void (*)()> crashes[] = {
        {"abort", [] { abort(); }},
        {"qFatal", [] { qFatal("fatal"); }},
        {"bad access on a thread", [] { std::thread([] { *static_cast<volatile int*>(MAP_FAILED) = 0; }).join(); }},
        {"stack overflow", [] { overflowStack(0); }},
    };
    for (const auto& [name, crash] : crashes) {
        const auto die = [&] {
            NMLogOpen(path);
            NMLogSniffer::sharedLogSniffer().setCallback([](const auto& sniffer, const char* bytes, size_t length) {
                std::this_thread::sleep_for(std::chrono::milliseconds(50)); // a slow disk
                NMLogSnifferCallback(sniffer, bytes, length);
            });
            logMessage(QStringLiteral("last words before ") + name);
            crash();
        };
        EXPECT_DEATH(die(), "") << name;
        EXPECT_TRUE(content().contains(QByteArray("last words before ") + name)) << name;
    }
}

TEST_F(NMLogTest, WritesWhereTheUserWantsIt) {
    struct {
        int mask;
        bool isOpened;
        ::testing::Matcher<const std::string&> onTerminal;
        const char* inFile;
    } cases[] = {
        {7, true, AllOf(HasSubstr("one\n"), HasSubstr("ERROR: Trying to open"), EndsWith("two\nthree\n")), "one\n"},
        {2, true, Not(HasSubstr("one")), "one\n"},
        {1, false, EndsWith("one\ntwo\nthree\n"), ""},
        {0, false, Not(HasSubstr("one")), ""},
    };
    for (const auto& [mask, isOpened, onTerminal, inFile] : cases) {
        const auto run = [&] {
            NMLogRegisterUserDefaultsDestinations(5); // opening registers 7 again
            if (mask != 7) NMLogSetDestination(mask);
            if (NMLogOpen(path) != isOpened) _exit(1);
            fputs("one\n", stderr);
            if (isOpened && (NMLogOpen(path + "2") || NMLogPath() != path)) _exit(2);
            NMLogClose();
            fputs("two\n", stderr); // in no file
            if (!NMLogPath().isEmpty() || !NMLogContent().isEmpty()) _exit(3);
            fputs("three\n", stderr);
            exit(0);
        };
        EXPECT_EXIT(run(), ::testing::ExitedWithCode(0), onTerminal) << mask;
        EXPECT_TRUE(content().startsWith(inFile)) << mask;
        EXPECT_FALSE(content().contains("two")) << mask;
        QFile::remove(path);
    }
}

TEST_F(NMLogTest, KeepsTheLastMegabyteOfAnOldLog) {
    for (const auto& [before, after] : {std::pair(1 << 20, 1 << 20), std::pair((1 << 20) + 1, 1 << 20)}) {
        QByteArray old(before, 'x');
        old.front() = 'a';
        old.back() = 'z';
        fill(old);
        EXPECT_EXIT(exit(NMLogOpen(path) ? 0 : 1), ::testing::ExitedWithCode(0), "");
        EXPECT_EQ(content(), old.right(after));
        EXPECT_EQ(QFileInfo(path).dir().entryList(QDir::Files | QDir::Hidden).size(), 1);
    }
}

TEST_F(NMLogTest, KeepsTheLastMegabyteOfALogThatGrowsForDays) {
    for (const QString& place : {path, path + ".moved"}) {
        const auto run = [&] {
            NMLogSetDestination(NMLogToFile);
            if (!NMLogOpen(path) || rename(qPrintable(path), qPrintable(place)) != 0) _exit(1);
            QByteArray line(1 << 16, 'x');
            line.back() = '\n';
            for (int i = 0; i < 33 * 16; ++i) // 33 MiB
                NMLogSnifferCallback(NMLogSniffer::sharedLogSniffer(), line.constData(), size_t(line.size()));
            fputs("the last line\n", stderr);
            NMLogClose();
            exit(0);
        };
        EXPECT_EXIT(run(), ::testing::ExitedWithCode(0), "");
        const QByteArray log = readFile(place).valueOr({});
        EXPECT_GT(log.size(), 1 << 20);
        EXPECT_LT(log.size(), 3 << 20);
        EXPECT_TRUE(log.endsWith("x\nthe last line\n"));
    }
}

TEST_F(NMLogTest, LeavesTheLogOfARunningInstanceWhole) {
    constexpr int size = (1 << 20) + 1;
    fill(QByteArray(size, 'x'));
    QFile running(path);
    ASSERT_TRUE(running.open(QIODevice::ReadOnly));
    ASSERT_EQ(flock(running.handle(), LOCK_SH), 0);
    EXPECT_EXIT(exit(NMLogOpen(path) ? 0 : 1), ::testing::ExitedWithCode(0), "");
    EXPECT_EQ(content().size(), size);
    running.close();
    const auto holdsIt = [&] {
        const bool isOpen = NMLogOpen(path);
        QFile other(path);
        exit(isOpen && other.open(QIODevice::ReadOnly) && flock(other.handle(), LOCK_EX | LOCK_NB) != 0 ? 0 : 1);
    };
    EXPECT_EXIT(holdsIt(), ::testing::ExitedWithCode(0), "");
}

TEST_F(NMLogTest, TellsTheLastLines) {
    fill(QByteArray("first\n") + QString(10000, u'ä').toUtf8() + "\nthe last line\n"); // the limit cuts a character
    const auto check = [&] {
        const bool isOpen = NMLogOpen(path);
        NMLogError(-50, "Rendering", "/src/app/Renderer.cpp", 12);
        NMLogError(0, "Rendering", "/src/app/Renderer.cpp", 12);
        const QString text = NMLogContent();
        exit(isOpen && text.startsWith("the last line\n") && text.count("Error") == 1 &&
                     text.endsWith("Rendering: Error -50 in file Renderer.cpp, line 12\n")
                 ? 0
                 : 1);
    };
    EXPECT_EXIT(check(), ::testing::ExitedWithCode(0), "");
}

TEST_F(NMLogTest, BeginsASession) {
    EXPECT_EXIT((NMLogSessionHeader("night shift"), exit(0)), ::testing::ExitedWithCode(0),
                "\n\n-{99}\nNew session: .+ \\(night shift\\)\nVersion: .+ \\(Rev\\. .+-F.+-.\\)\n"
                "System: .+ \\(Linux .+, Qt 6.+\\)\nDate: .{10} .{8} \\+0000\nUser: .+\n\n$");
}

TEST(NMLog, WritesByDomainAndLevel) {
    struct {
        int64_t domainLevel;
        int level;
        bool isWritten;
    } cases[] = {{0, 1, true}, {0, 2, false}, {3, 3, true}, {3, 4, false}, {-1, 1, true}};
    for (const auto& [domainLevel, level, isWritten] : cases) {
        NMLogSetDomainLevel(LogAudio, domainLevel);
        EXPECT_EQ(logs(LogAudio, level), isWritten);
        bool isMade = false;
        velaLog(LogAudio, level, (isMade = true, QStringLiteral("for the test")));
        EXPECT_EQ(isMade, isWritten);
    }
    NMLogSetDomainLevel(LogAudio, 0);
    NMLogSetDomainLevel(127, 4);
    NMLogSetDomainLevel(128, 4);
    EXPECT_EQ(NMLogDomainLevel(127), 4);
    EXPECT_EQ(NMLogDomainLevel(128), 0);
    NMLogSetDomainLevel(127, 0);
}

} // namespace
} // namespace vela
