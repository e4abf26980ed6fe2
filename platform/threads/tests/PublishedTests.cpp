#include "platform/threads/Published.h"

#include "platform/testing/Testing.h"

#include <gtest/gtest.h>
#include <vector>

using namespace vela;

TEST(Published, NobodyReadsWhatWasReplaced) {
    struct Value {
        explicit Value(int number) : number(number), same(number) {}
        ~Value() { number = -1; }
        int number, same;
    };
    Published<Value> published(std::make_unique<Value>(0));
    std::atomic<bool> done{false};
    std::atomic<int> wrong{0}, readings{0};
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i) {
        readers.emplace_back([&] {
            int last = 0;
            while (!done) {
                auto value = published.read();
                if (value->number != value->same || value->number < last) ++wrong;
                last = value->number;
                ++readings;
            }
        });
    }
    for (int i = 1; i <= 2000 || readings < 2000; ++i) published.publish(std::make_unique<Value>(i));
    done = true;
    for (auto& reader : readers) reader.join();
    EXPECT_EQ(wrong, 0);
}

TEST(Published, WaitsForTheReaderAlone) {
    Published<int> published(std::make_unique<int>(1));
    std::atomic<bool> isPublished{false};
    std::thread publisher;
    {
        auto value = published.read();
        publisher = std::thread([&] {
            published.publish(std::make_unique<int>(2));
            isPublished = true;
        });
        EXPECT_TRUE(vela::testing::spinUntil([&] { return *published.read() == 2; })) << "a new reader does not wait";
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_FALSE(isPublished);
        EXPECT_EQ(*value, 1);
    }
    publisher.join();
    EXPECT_TRUE(isPublished);
}
