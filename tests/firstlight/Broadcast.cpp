#include "Broadcast.h"

#include "Recorder.h"
#include "platform/testing/traps/RealtimeTraps.h"

namespace vela::testing {

Broadcast recordBroadcast(const AssetRef& file, const QString& path, int seconds) {
    const auto show = make<Show>();
    const auto engine = make<HYAudioGraph>(show->context());
    Film film(file);
    show->addSource(film.source());
    Recorder recorder(path, Program::Size, Film::Rate, engine);
    Program program(film, [&](int64_t slot, const PixelBufferRef& picture) { recorder.take(slot, picture); });
    {
        const RealtimeTraps traps;
        std::atomic<bool> isDone = false;
        std::thread drawing([&] {
            program.warmUp();
            film.waitUntilReady();
            engine->sources().connect(film.source());
            program.run(seconds * Film::Rate, [&](uint64_t start) { recorder.start(start); });
            isDone = true;
        });
        spinUntil([&] { return bool(isDone); }, (seconds + 60) * 1000);
        drawing.join();
        EXPECT_EQ(traps.total(), 0) << traps.first();
    }
    recorder.finish();
    return {program.firstNumber(), program.drawings()};
}

int wantedSeconds() {
    return std::max(10, qEnvironmentVariableIntValue("VELA_FIRST_LIGHT_SECONDS"));
}

} // namespace vela::testing
