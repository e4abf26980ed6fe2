#include "platform/testing/Testing.h"
#include "platform/threads/ValueStream.h"

#include <gtest/gtest.h>
#include <thread>

using namespace vela;
using vela::testing::spinUntil;
using Numbers = ValueStream<int>;

namespace {

const Error Failure = Error::describing("test", 7, "failed");

Numbers numbers(QList<int> values, const Error& end = {}) {
    return Numbers([=](const Numbers::Subscriber& to) {
        for (int value : values) to.next(value);
        to.end(end);
    });
}

// What a subscriber hears: "1 2 end", "1 error".
std::string heard(const Numbers& stream) {
    std::string text;
    auto token = stream.subscribe([&](int value) { text += std::to_string(value) + " "; },
                                  [&](const Error& error) { text += error ? "error" : "end"; });
    return text;
}

} // namespace

TEST(ValueStream, OperatorsPassValuesAndEnds) {
    auto twice = [](int value) { return numbers({value, value * 10}); };
    struct {
        Numbers stream;
        const char* expected;
    } cases[] = {
        {Numbers::just(1), "1 end"},
        {numbers({1, 2}, Failure), "1 2 error"},
        {numbers({1, 2}).map([](int value) { return value + 1; }), "2 3 end"},
        {numbers({1, 2, 3}).filter([](int value) { return value != 2; }), "1 3 end"},
        {numbers({1, 2, 3}).skip(2), "3 end"},
        {numbers({1}).startWith(0), "0 1 end"},
        {numbers({1, 2}).flatMap(twice), "1 10 2 20 end"},
        {numbers({1, 2}).flatMap([](int value) { return numbers({value}, Failure); }), "1 error"},
        {numbers({1}, Failure).catchError([](const Error& error) { return Numbers::just(int(error.code())); }),
         "1 7 end"},
        {numbers({1}, Failure).retryIf([](const Error&) { return false; }), "1 error"},
        {merge(numbers({1}), numbers({2})), "1 2 end"},
    };
    for (auto& [stream, expected] : cases) {
        EXPECT_EQ(heard(stream), expected);
        EXPECT_EQ(heard(stream), expected); // each subscription starts afresh
    }
}

TEST(ValueStream, RetriesUntilItSucceeds) {
    int attempts = 0;
    Numbers flaky(
        [&](const Numbers::Subscriber& to) { ++attempts < 3 ? to.end(Failure) : (to.next(attempts), to.end()); });
    EXPECT_EQ(heard(flaky.retryIf([](const Error& error) { return error == Failure; })), "3 end");
}

TEST(ValueStream, TheLatestReplacesWhatWasBefore) {
    auto source = make<Subject<int>>(1);
    auto inner = make<Subject<int>>(100);
    QList<int> values;
    auto token = source->stream()
                     .latest([&](int value) { return inner->stream().map([=](int base) { return base + value; }); })
                     .subscribe([&](int value) { values += value; });
    source->value = 2;
    inner->value = 200;
    EXPECT_EQ(values, QList<int>({101, 102, 202}));
    token.reset();
    inner->value = 300;
    EXPECT_EQ(values.size(), 3);
}

TEST(ValueStream, FreesAllWhenTheSubscriberLeavesOrTheStreamEnds) {
    auto witness = std::make_shared<int>();
    auto hold = [witness](int value) { return value + *witness; };
    {
        auto subject = make<Subject<int>>(0);
        auto endless = subject->stream()
                           .map(hold)
                           .flatMap([=](int) { return subject->stream().map(hold); })
                           .catchError([hold](const Error&) { return Numbers::just(1).map(hold); });
        auto token = endless.subscribe([witness](int) {});
        EXPECT_GT(witness.use_count(), 3);
    }
    EXPECT_EQ(witness.use_count(), 2); // this one and `hold`
    auto token =
        numbers({1, 2}).flatMap([=](int value) { return numbers({value}).map(hold); }).subscribe([witness](int) {});
    EXPECT_EQ(witness.use_count(), 2);
}

TEST(ValueStream, LeavingInsideACallIsSafe) {
    auto subject = make<Subject<int>>(0);
    Token token;
    int calls = 0;
    token = subject->stream().skip(1).map([](int value) { return value; }).subscribe([&](int) {
        calls++;
        token.reset();
    });
    subject->value = 1;
    subject->value = 2;
    EXPECT_EQ(calls, 1);
}

TEST(ValueStream, DebouncesAndComesToTheQueueInOrder) {
    auto subject = make<Subject<int>>(0);
    QList<int> settled, all;
    auto one = subject->stream().debounce(Seconds(0.1), Queue::main()).subscribe([&](int value) { settled += value; });
    auto two = subject->stream().on(Queue::main()).subscribe([&](int value) { all += value; });
    std::thread([&] {
        for (int i = 1; i <= 100; i++) subject->value = i;
    }).join();
    ASSERT_TRUE(spinUntil([&] { return !settled.isEmpty(); }));
    EXPECT_EQ(settled, QList<int>({100}));
    EXPECT_EQ(all.size(), 101);
    EXPECT_TRUE(std::ranges::is_sorted(all));
}
