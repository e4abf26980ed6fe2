#include "platform/data/ChildProcess.h"
#include "platform/testing/Testing.h"

#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace vela {
namespace {

using testing::spinUntil;

TEST(ChildProcess, TellsAllThatWasWrittenAndThenTheEnd) {
    QByteArray output, errors;
    std::optional<int> status;
    const auto child = ChildProcess::start(Granted<ChildProcess::Options>::ofProgram(
        {.program = "sh",
         .arguments = {"-c", "head -c 200000 /dev/zero; cat; printf %s \"$0\" >&2; exit 3", "$(a) b"},
         .onOutput = [&](const QByteArray& piece) { output += piece; },
         .onErrors = [&](const QByteArray& piece) { errors += piece; },
         .onEnd = [&](int result) { status = result; }}));
    ASSERT_TRUE(child && spinUntil([&] { return status.has_value(); }));
    EXPECT_EQ(status, 3);
    EXPECT_EQ(output.size(), 200000);
    EXPECT_EQ(errors, "$(a) b");
    EXPECT_FALSE(ChildProcess::start(Granted<ChildProcess::Options>::ofProgram({.program = "no-such-program"})));
}

TEST(ChildProcess, OneThatDoesNotListenIsKilled) {
    std::optional<int> status;
    const auto child = ChildProcess::start(Granted<ChildProcess::Options>::ofProgram(
        {.program = "sh", .arguments = {"-c", "trap '' TERM; echo; sleep 100"}, .onEnd = [&](int result) {
             status = result;
         }}));
    uint8_t line[4];
    ASSERT_EQ((*child)->read(line, Seconds(60)), 1u);
    (*child)->terminate();
    ASSERT_TRUE(spinUntil([&] { return status.has_value(); }, 60000));
    EXPECT_EQ(status, 128 + 9);
    EXPECT_EQ((*child)->read(line, Seconds(60)), std::nullopt) << "its own child has gone too";
}

TEST(ChildProcess, ADetachedOneOutlivesTheThreadThatStartedItAndIsNobodysChild) {
    const QTemporaryDir folder;
    const QString told = folder.filePath("told");
    std::thread([&] {
        EXPECT_TRUE(startDetached("sh", {"-c", "sleep 0.3; echo $PPID >\"$0.new\"; mv \"$0.new\" \"$0\"", told}));
    }).join();
    ASSERT_TRUE(spinUntil([&] { return QFile::exists(told); }, 60000));
    QFile file(told);
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    EXPECT_NE(file.readAll().trimmed().toInt(), getpid());
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "nothing is left to be reaped";
    EXPECT_FALSE(startDetached("no-such-program"));
    std::atomic<int> status = -1;
    EXPECT_TRUE(startDetached("sh", {"-c", "exit 3"}, [&](int result) { status = result; }));
    EXPECT_TRUE(spinUntil([&] { return status == 3; }, 60000));
}

TEST(ChildProcess, ArgumentsAreSplitAsAShellWould) {
    const std::pair<const char*, std::optional<QStringList>> cases[] = {
        {"  -i  a\\ b ", QStringList{"-i", "a b"}},
        {R"('a "b"'c "d \" \e" '' $HOME;)", QStringList{"a \"b\"c", "d \" \\e", "", "$HOME;"}},
        {"a \\\n b", QStringList{"a", "b"}},
        {"'open", std::nullopt}};
    for (const auto& [text, words] : cases) EXPECT_EQ(splitArguments(text), words) << text;
}

} // namespace
} // namespace vela
