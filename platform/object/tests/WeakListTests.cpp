#include "platform/object/WeakList.h"

#include <gtest/gtest.h>

namespace vela {
namespace {

struct Delegate {
    explicit Delegate(WeakList<Delegate>& list) : list(list) {}
    ~Delegate() { list.remove(this); }
    WeakList<Delegate>& list;
};

TEST(WeakList, HoldsEachOnceAndLosesThoseThatAreGone) {
    WeakList<Delegate> list;
    auto one = std::make_shared<Delegate>(list), two = std::make_shared<Delegate>(list);
    EXPECT_TRUE(list.add(one));
    EXPECT_TRUE(list.add(two));
    EXPECT_FALSE(list.add(one));
    EXPECT_FALSE(list.add(nullptr));
    EXPECT_EQ(list.all(), (QList<Ref<Delegate>>{one, two}));

    auto called = list.all();
    one.reset();
    EXPECT_EQ(list.all().size(), 2) << "kept alive while it is called";
    called.clear(); // ends the first one, which removes itself
    EXPECT_EQ(list.all(), QList<Ref<Delegate>>{two});
    list.remove(two.get());
    EXPECT_TRUE(list.isEmpty());
    EXPECT_TRUE(list.add(two));
    list.clear();
    EXPECT_TRUE(list.isEmpty());
}

} // namespace
} // namespace vela
