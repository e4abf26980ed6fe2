// What the audio engine costs while it runs: how much of one core its real-time thread uses, with sources that push
// their sound as cameras do, each through its delay, its compressor and two meters.
#include "../app/core/audio/tests/Show.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/PreciseTimer.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>

using namespace vela;
using namespace vela::testing;

namespace {

constexpr int Frames = 512;

// Seconds that the engine's thread has been on a processor.
double engineTime() {
    for (const QString& task : QDir("/proc/self/task").entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        QFile name("/proc/self/task/" + task + "/comm"), times("/proc/self/task/" + task + "/schedstat");
        if (name.open(QFile::ReadOnly) && name.readAll().startsWith("AudioGraphRealt") && times.open(QFile::ReadOnly))
            return times.readAll().split(' ')[0].toDouble() / 1e9;
    }
    return 0;
}

SampleBufferRef noise(double rate) {
    QByteArray bytes(Frames * 2 * int(sizeof(float)), Qt::Uninitialized);
    auto* samples = reinterpret_cast<float*>(bytes.data());
    for (int i = 0; i < 2 * Frames; ++i) samples[i] = 0.01f * float(rand()) / float(RAND_MAX);
    return SampleBuffer::audio(AudioStreamDescription::planarFloat(rate, 2), Frames, bytes, MediaTime::zero());
}

double share(int sourceCount, uint32_t mixCount, double rate) {
    const auto show = make<Show>();
    std::vector<Ref<Source>> sources;
    for (int i = 0; i < sourceCount; ++i) sources.push_back(show->addSource(QString::number(i)));
    const auto engine = make<HYAudioGraph>(show->context());
    for (uint32_t i = 1; i < mixCount; ++i) engine->createMix();
    for (const auto& source : sources) engine->sources().connect(source);
    const auto buffer = noise(rate);
    // One begins after the other: the first buffer takes longest, and would come late for all behind it in the loop.
    size_t begun = 0;
    HYPreciseTimer producer(Frames / rate, [&](uint64_t) {
        begun = std::min(begun + 1, sources.size());
        for (size_t i = 0; i < begun; ++i) sources[i]->provider->push(buffer);
    });
    producer.startTimer();
    std::this_thread::sleep_for(std::chrono::seconds(2));
    const double before = engineTime(), start = hostSeconds();
    std::this_thread::sleep_for(std::chrono::seconds(4));
    const double result = (engineTime() - before) / (hostSeconds() - start);
    const auto levels = engine->outputLevelsAverageForMix(mixCount - 1);
    if (levels.filteredPeak.heard[0] < -60) std::printf("NOTHING HEARD, %f dB\n", double(levels.filteredPeak.heard[0]));
    producer.stopTimerSync();
    engine->cleanup();
    return result;
}

} // namespace

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    struct {
        const char* name;
        int sources;
        uint32_t mixes;
        double rate, limit;
    } cases[] = {{"64 sources into 16 mixes", 64, 16, 48000, 0.05},
                 {"128 into 128", 128, 128, 48000, 0.35},
                 {"64 into 16, resampled", 64, 16, 44100, 0.15},
                 {"128 into 128, resampled", 128, 128, 44100, 0.6}};
    bool holds = true;
    for (const auto& [name, sources, mixes, rate, limit] : cases) {
        std::vector<double> shares;
        for (int i = 0; i < 3; ++i) shares.push_back(share(sources, mixes, rate));
        std::sort(shares.begin(), shares.end());
        holds &= shares[1] <= limit;
        std::printf("%s: %.1f %% of one core, at most %.0f %%: %s\n", name, 100 * shares[1], 100 * limit,
                    shares[1] <= limit ? "holds" : "MISSED");
        std::fflush(stdout);
    }
    return holds ? 0 : 1;
}
