#include "app/core/sources/HYSampleBufferFactory.h"

#include <gtest/gtest.h>

namespace vela {
namespace {

TEST(SampleBufferFactory, InterleavesWhatIsProvided) {
    const auto index = [](int32_t i) { return float(i); };
    const auto made = HYSampleBufferFactory::createAudioSampleBuffer(2, 3, 48000, index);
    ASSERT_TRUE(made);
    EXPECT_EQ(made->sampleCount, 3);
    EXPECT_EQ(made->toPlanarFloat()->channel(1)[2], 5);
    EXPECT_FALSE(HYSampleBufferFactory::createAudioSampleBuffer(0, 3, 48000, index));
    EXPECT_FALSE(HYSampleBufferFactory::createAudioSampleBuffer(2, INT32_MAX, 48000, index));
}

TEST(SampleBufferFactory, ConvertsSixteenBitsAndNeverReadsBeyondThem) {
    const int16_t values[] = {0, 32767, -32767, 0};
    const QByteArrayView data(reinterpret_cast<const char*>(values), sizeof values);
    const auto made = HYSampleBufferFactory::convertAudioDataValuesToFloatFor(data, {7, 1}, 2, 4, 44100);
    ASSERT_TRUE(made);
    EXPECT_EQ(made->presentationTime(), MediaTime(7, 1));
    EXPECT_EQ(made->toPlanarFloat()->channel(0)[1], -1);
    EXPECT_EQ(made->toPlanarFloat()->channel(1)[0], 1);
    EXPECT_FALSE(HYSampleBufferFactory::convertAudioDataValuesToFloatFor(data, {7, 1}, 2, 6, 44100));
}

} // namespace
} // namespace vela
