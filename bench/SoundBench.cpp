// The way of sound from a microphone through the engine to a loudspeaker, with real sound servers and each buffer size:
// how long it is, whether it holds without drop-outs, and whether sound keeps its speed.
//
// VELA_SOUND_SERVERS=PipeWire and VELA_SOUND_BUFFERS=64,512 pick some; VELA_SOUND_SECONDS says how long each one plays,
// and VELA_SOUND_STALLS how often the server is held up for 0.15 s meanwhile. VELA_SOUND_DRIFT=300 has the server's
// devices run that many ppm fast.
#include "../app/core/audio/tests/Show.h"
#include "app/core/audio/outputs/EngineOutputs.h"
#include "platform/audio/tests/VirtualMicrophone.h"
#include "platform/threads/HostClock.h"

using namespace vela;
using namespace vela::testing;

namespace {

constexpr double Rate = 48000, Tone = 1000, Loudness = 0.1;
constexpr int Circle = 4 * 48000; // frames after which the signal begins anew

// On the left a tone, on the right when it was made.
void makeSignal(int64_t time, uint32_t frames, float* left, float* right) {
    for (uint32_t f = 0; f < frames; ++f) {
        left[f] = float(Loudness * std::sin(2 * M_PI * Tone / Rate * double((time + f) % 48000)));
        right[f] = float(Loudness * double((time + f) % Circle + 1) / Circle);
    }
}

// Listens to that signal at some place.
class Ear {
public:
    void hear(const float* left, const float* right, uint32_t frames) {
        std::lock_guard lock(mutex_);
        for (uint32_t f = 0; f < frames; ++f, ++heard_) {
            const double now = left[f], turn = 2 * std::cos(2 * M_PI * Tone / Rate);
            const bool isTorn = std::abs(now - turn * last_ + before_) > 0.02 * Loudness;
            if (isTorn && heard_ - torn_ > 4800) ++tears_;
            if (isTorn) torn_ = heard_;
            if (now == 0 && last_ == 0) ++silent_;
            before_ = std::exchange(last_, now);
        }
        made_ = right[frames - 1] / Loudness * Circle;
        at_ = hostSeconds();
    }
    struct Heard {
        double made, at; // frame of the signal, and host time
        int64_t frames, silent;
        int tears;
        bool isClean; // for the last second
    };
    Heard now() const {
        std::lock_guard lock(mutex_);
        return {made_, at_, heard_, silent_, tears_, heard_ - torn_ > 48000};
    }

private:
    mutable std::mutex mutex_;
    double last_ = 0, before_ = 0, made_ = 0, at_ = 0;
    int64_t heard_ = 0, torn_ = 0, silent_ = 0;
    int tears_ = 0;
};

double medianOf(std::vector<double> values) {
    if (values.empty()) return NAN;
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

// Frames from one place of the signal to another, the shorter way round.
double between(double from, double to) {
    return std::remainder(to - from, double(Circle));
}

// `shortest` is the shortest way on which nothing dropped out that the microphone heard, in ms.
void measure(SoundServer::Kind kind, int frames, int seconds, int stalls, double drift, double& shortest) {
    SoundServer server(kind, "front-left,front-right", drift);
    const auto devices = std::make_shared<PulseAudioDevices>(server.address());
    AudioDevices::setShared(devices);
    ASSERT_TRUE(spinUntil([&] { return devices->deviceForUid("nowhere").has_value(); }, 30000));
    const VirtualMicrophone microphone(server, devices, makeSignal);

    const auto show = make<Show>();
    const auto source = make<Source>("Microphone", AudioInputKind::Device);
    source->device = std::make_shared<Microphone>(microphone.uid);
    show->addSource(source);
    const auto engine = make<HYAudioGraph>(show->context());
    engine->setBufferFrameSize(frames);
    const auto input = std::dynamic_pointer_cast<HYAudioInputSubgraph>(engine->sources().connect(source));
    ASSERT_TRUE(input);
    ASSERT_EQ(engine->outputs()->connectMix(0, engine->outputs()->outputDeviceForUID("nowhere"), {0, 1}), AudioOk);

    Ear atMicrophone, inMix, atSpeaker;
    const auto listen = [&](const QString& uid, Ear& ear) {
        const auto id = devices->deviceForUid(uid)->id;
        devices->setBufferFrames(id, uint32_t(frames));
        auto recording =
            devices->run(id, AudioDevices::Input, [&ear](auto&, uint32_t count, const AudioBufferList& list) {
                ear.hear(list[0].samples(), list[1].samples(), count);
            });
        return std::move(*recording);
    };
    const Token listening[] = {listen(microphone.uid, atMicrophone), listen("nowhere.monitor", atSpeaker)};
    const auto ring = engine->ringBufferForMix(0);
    int64_t recorded = endOf(*ring);
    const auto block = makeAudioBufferList(2, 480);
    const auto record = [&] {
        for (; endOf(*ring) >= recorded + 480; recorded += 480)
            if (!HYAudioRingBufferFetch(ring.get(), block.get(), 480, recorded))
                inMix.hear((*block)[0].samples(), (*block)[1].samples(), 480);
    };

    std::vector<double> delays, speeds;
    Ear::Heard lastMix{}, begin[3]{};
    const double start = hostSeconds();
    double nextStall = stalls ? start + 20 : INFINITY;
    for (int second = 0; hostSeconds() < start + seconds + 5;) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        record();
        if (hostSeconds() > nextStall) {
            server.stall(150);
            nextStall += double(seconds - 20) / stalls;
        }
        if (hostSeconds() < start + 5 + second) continue;
        const auto mic = atMicrophone.now(), mix = inMix.now(), speaker = atSpeaker.now();
        if (!second++) begin[0] = mic, begin[1] = mix, begin[2] = speaker;
        const double delay = between(speaker.made, mic.made + (speaker.at - mic.at) * Rate) / Rate * 1000;
        if (speaker.isClean && mic.isClean) delays.push_back(delay);
        if (mix.isClean && lastMix.frames)
            speeds.push_back((between(lastMix.made, mix.made) / double(mix.frames - lastMix.frames) - 1) * 1e6);
        if (qEnvironmentVariableIsSet("VELA_SOUND_VERBOSE"))
            std::printf("%4d s: %.1f ms, tears %d %d %d\n", second, delay, mic.tears, mix.tears, speaker.tears);
        lastMix = mix;
    }
    const auto mic = atMicrophone.now(), mix = inMix.now(), speaker = atSpeaker.now();
    const auto silent = [](const Ear::Heard& from, const Ear::Heard& to) {
        return double(to.silent - from.silent) / 48;
    };
    std::sort(delays.begin(), delays.end());
    std::printf(
        "%-10s %4d frames: %5.1f ms (%.1f to %.1f), speed %+.1f ppm (mean %+.1f); tears %d at the microphone, %d in "
        "the mix, %d at the speaker; silence %.0f, %.0f, %.0f ms\n",
        kind == SoundServer::PipeWire ? "PipeWire" : "PulseAudio", frames, medianOf(delays),
        delays.empty() ? NAN : delays.front(), delays.empty() ? NAN : delays.back(), medianOf(speeds),
        std::accumulate(speeds.begin(), speeds.end(), 0.0) / double(speeds.size()), mic.tears - begin[0].tears,
        mix.tears - begin[1].tears, speaker.tears - begin[2].tears, silent(begin[0], mic), silent(begin[1], mix),
        silent(begin[2], speaker));
    std::fflush(stdout);
    if (speaker.tears - begin[2].tears <= mic.tears - begin[0].tears) shortest = std::min(shortest, medianOf(delays));
    engine->cleanup();
    AudioDevices::setShared(nullptr);
}

int numberIn(const char* variable, int usual) {
    return qEnvironmentVariableIsSet(variable) ? qEnvironmentVariableIntValue(variable) : usual;
}

} // namespace

TEST(SoundBench, FromMicrophoneToSpeaker) {
    const auto servers = qEnvironmentVariable("VELA_SOUND_SERVERS", "PulseAudio,PipeWire");
    double shortest = INFINITY;
    for (const QString& server : servers.split(','))
        for (const QString& frames : qEnvironmentVariable("VELA_SOUND_BUFFERS", "64,128,256,512").split(','))
            measure(server == "PipeWire" ? SoundServer::PipeWire : SoundServer::PulseAudio, frames.toInt(),
                    numberIn("VELA_SOUND_SECONDS", 20), numberIn("VELA_SOUND_STALLS", 0),
                    numberIn("VELA_SOUND_DRIFT", 0), shortest);
    std::printf("Shortest way without drop-outs: %.0f ms\n", shortest);
}
