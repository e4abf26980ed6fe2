#include "app/core/audio/tests/Show.h"
#include "app/core/outputs/dispatch/MixReader.h"
#include "platform/threads/HostClock.h"

namespace vela::testing {

// A recording that runs would else be silent to its end.
TEST(MixReader, GoesOnWithTheProgramOnceItsMixIsDeleted) {
    const auto show = make<Show>();
    const auto source = show->addSource("A", [](int64_t) { return 0.5f; });
    const auto engine = make<HYAudioGraph>(show->context());
    engine->sources().connect(source);
    const auto mix = engine->createMix();
    MixReader reader(engine, mix, AudioStreamDescription::planarFloat(48000, 2));
    reader.beginAt(hostTime());
    const auto hearsTheSource = [&] {
        const auto piece = reader.read();
        return piece && piece->channel(0)[piece->sampleCount - 1] == 0.5f;
    };
    EXPECT_TRUE(spinUntil(hearsTheSource, 30000));
    engine->destroyMixConfiguration(mix);
    EXPECT_TRUE(spinUntil(hearsTheSource, 30000));
    const auto silent = engine->createMix(); // as when undo brings back what was chosen
    silent->mute = true;
    reader.follow(silent);
    EXPECT_TRUE(spinUntil(
        [&] {
            const auto piece = reader.read();
            return piece && piece->channel(0)[piece->sampleCount - 1] == 0;
        },
        30000));
    engine->cleanup();
}

} // namespace vela::testing
