#include "Show.h"
#include "testing/traps/RealtimeTraps.h"

#include <cmath>

using namespace vela;
using namespace vela::testing;

TEST(Engine, RendersASourceOnceForAllMixes) {
    const auto show = make<Show>();
    const auto source = show->addSource("A", tone);
    const auto engine = make<HYAudioGraph>(show);
    const auto minus = engine->createMixMinusSources({source});
    ASSERT_TRUE(minus);
    engine->connectSource(source);
    const auto master = engine->ringBufferForMix(0), without = engine->ringBufferForMix(minus->mixID());

    const int64_t from = endOf(*master) + 2048;
    const auto heard = read(*master, from, 24000), missing = read(*without, from, 24000);
    for (size_t i = 0; i < heard.size(); ++i) ASSERT_EQ(heard[i], tone(from + int64_t(i))) << i;
    EXPECT_EQ(missing, std::vector<float>(missing.size()));
    EXPECT_LE(*source->renders, int(endOf(*master) / 512) + 1);
}
