// What mixing costs: the matrix against the plain loop that does the same sums, and whole graphs, as the engine builds
// them, against the time that their buffer lasts.
#include "Ratios.h"
#include "platform/audio/AudioGraph.h"
#include "platform/frames/Vectorized.h"

using namespace vela;

namespace {

constexpr uint32_t frames = 512;
constexpr double bufferTime = 1000.0 * frames / 48000; // ms

// A graph in which every input is heard in every mix.
class Mixer {
public:
    Mixer(uint32_t inputs, uint32_t mixes, double inputRate, float speed, bool hasEffects) {
        const auto matrix = graph_.addNode(AudioUnitKind::MatrixMixer);
        const auto unit = graph_.unit(matrix);
        unit->setBusCount(AudioScope::Input, inputs);
        unit->setBusCount(AudioScope::Output, mixes);
        unit->setParameter({AudioMixerVolume, AudioScope::Global, AudioMatrixMaster}, 1);
        for (uint32_t i = 0; i < 2 * inputs; ++i) unit->setParameter({AudioMixerVolume, AudioScope::Input, i}, 1);
        for (uint32_t i = 0; i < 2 * mixes; ++i) unit->setParameter({AudioMixerVolume, AudioScope::Output, i}, 1);
        for (uint32_t i = 0; i < 2 * inputs; ++i)
            for (uint32_t j = i % 2; j < 2 * mixes; j += 2)
                unit->setParameter({AudioMixerVolume, AudioScope::Global, i << 16 | j}, 0.01f * float(1 + i % 7));

        for (uint32_t i = 0; i < inputs; ++i) {
            auto last = graph_.addNode(AudioUnitKind::Varispeed);
            graph_.unit(last)->setFormat(AudioScope::Input, 0, AudioStreamDescription::planarFloat(inputRate, 2));
            graph_.unit(last)->setParameter({AudioVarispeedRate}, speed);
            graph_.unit(last)->setInputCallback(0, [](auto&, auto&, auto, uint32_t count, const AudioBufferList& list) {
                for (const auto& buffer : list)
                    for (uint32_t f = 0; f < count; ++f) buffer.samples()[f] = float(f % 100) * 0.005f;
                return AudioOk;
            });
            if (hasEffects) last = behind(last, AudioUnitKind::Delay, {100, 0, 0, 24000});
            if (hasEffects) last = behind(last, AudioUnitKind::Dynamics, {-10, 10, 5, -70, 0.005f, 0.05f, 0});
            graph_.connect(last, 0, matrix, i);
        }
        for (uint32_t i = 0; i < mixes; ++i)
            mixes_.push_back(behind(matrix, AudioUnitKind::Dynamics, {20, 40, 10, -90, 0.005f, 0.05f, 0}, i));
        graph_.initialize();
    }

    void render() {
        AudioTimeStamp time;
        time.sampleTime = time_;
        time.flags = AudioTimeStamp::SampleTimeValid;
        uint32_t flags = 0;
        for (const auto mix : mixes_)
            if (graph_.render(mix, flags, time, 0, frames, *buffers_)) std::abort();
        time_ += frames;
    }

private:
    AudioGraph::Node behind(AudioGraph::Node source, AudioUnitKind kind, std::vector<float> parameters,
                            uint32_t output = 0) {
        const auto node = graph_.addNode(kind);
        for (uint32_t i = 0; i < parameters.size(); ++i) graph_.unit(node)->setParameter({i}, parameters[i]);
        graph_.connect(source, output, node, 0);
        return node;
    }

    AudioGraph graph_;
    std::vector<AudioGraph::Node> mixes_;
    const OwnedAudioBufferList buffers_ = makeAudioBufferList(2, frames);
    double time_ = 0;
};

VELA_VECTORIZED void multiplyAdd(const float* input, float gain, float* output) {
    for (uint32_t f = 0; f < frames; ++f) output[f] += gain * input[f];
}

} // namespace

int main() {
    // Sums as the matrix makes them: left to left and right to right, for all 128 buses.
    constexpr uint32_t channels = 256;
    std::vector<float> inputs(channels * frames, 0.1f), outputs(channels * frames);
    const auto matrix = AudioUnit::create(AudioUnitKind::MatrixMixer);
    matrix->setBusCount(AudioScope::Input, 128);
    matrix->setBusCount(AudioScope::Output, 128);
    matrix->setParameter({AudioMixerVolume, AudioScope::Global, AudioMatrixMaster}, 1);
    for (uint32_t i = 0; i < channels; ++i) {
        matrix->setParameter({AudioMixerVolume, AudioScope::Input, i}, 1);
        matrix->setParameter({AudioMixerVolume, AudioScope::Output, i}, 1);
        for (uint32_t j = i % 2; j < channels; j += 2)
            matrix->setParameter({AudioMixerVolume, AudioScope::Global, i << 16 | j}, 0.01f);
        if (i % 2) continue;
        matrix->setInputCallback(i / 2, [&](auto&, auto&, auto bus, auto, const AudioBufferList& list) {
            for (uint32_t side = 0; side < 2; ++side)
                std::copy_n(inputs.data() + (2 * bus + side) * frames, frames, list[side].samples());
            return AudioOk;
        });
    }
    matrix->initialize();
    const auto buffers = makeAudioBufferList(2, frames);
    AudioTimeStamp time;
    time.flags = AudioTimeStamp::SampleTimeValid;

    Ratios sums;
    const int mixed = sums.add("matrix, 128 stereo buses into 128", [&] {
        uint32_t flags = 0;
        time.sampleTime += frames;
        for (uint32_t bus = 0; bus < 128; ++bus) matrix->render(flags, time, bus, frames, *buffers);
    });
    const int plain = sums.add("as many plain multiply-add loops", [&] {
        std::fill(outputs.begin(), outputs.end(), 0.0f);
        for (uint32_t j = 0; j < channels; ++j)
            for (uint32_t i = j % 2; i < channels; i += 2)
                multiplyAdd(inputs.data() + i * frames, 0.01f, outputs.data() + j * frames);
    });
    sums.run(200);
    bool holds = sums.atMost(mixed, plain, 1.5);

    struct {
        const char* name;
        uint32_t inputs, mixes;
        double rate;
        float speed;
        bool hasEffects;
        double limit; // share of one core; 0: only shown
    } cases[] = {{"64 inputs into 16 mixes", 64, 16, 48000, 1, false, 0.05},
                 {"64 into 16, each with a clock of its own", 64, 16, 48000, 1.00005f, false, 0.06},
                 {"128 into 128", 128, 128, 48000, 1, false, 0.35},
                 {"64 into 16, resampled", 64, 16, 44100, 1, false, 0.15},
                 {"128 into 128, resampled", 128, 128, 44100, 1, false, 0.6},
                 {"128 into 128, resampled, with effects", 128, 128, 44100, 1, true, 0}};
    Ratios graphs;
    std::vector<std::unique_ptr<Mixer>> mixers;
    for (const auto& one : cases) {
        mixers.push_back(std::make_unique<Mixer>(one.inputs, one.mixes, one.rate, one.speed, one.hasEffects));
        graphs.add(one.name, [mixer = mixers.back().get()] { mixer->render(); });
    }
    graphs.run(300);
    for (size_t i = 0; i < std::size(cases); ++i) {
        const double share = graphs.median(int(i)) / bufferTime;
        std::printf("%s: %.1f %% of one core", cases[i].name, 100 * share);
        if (cases[i].limit)
            std::printf(", at most %.0f %%: %s", 100 * cases[i].limit, share <= cases[i].limit ? "holds" : "MISSED");
        std::printf("\n");
        holds &= !cases[i].limit || share <= cases[i].limit;
    }
    return holds ? 0 : 1;
}
