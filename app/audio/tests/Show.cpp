#include "Show.h"

#include <cmath>

namespace vela::testing {

SignalSubgraph::SignalSubgraph(HYAudioGraph& engine, Signal signal, std::shared_ptr<std::atomic<int>> renders)
    : graph_(engine.audioGraph()), node_(graph_->addNode(AudioUnitKind::Varispeed)) {
    graph_->unit(node_)->setInputCallback(0, [signal = std::move(signal), renders](auto&, const AudioTimeStamp& time,
                                                                                   uint32_t, uint32_t frames,
                                                                                   const AudioBufferList& list) {
        ++*renders;
        for (uint32_t f = 0; f < frames; ++f)
            for (const auto& buffer : list) buffer.samples()[f] = signal(int64_t(time.sampleTime) + f);
        return AudioOk;
    });
}

std::vector<float> read(const HYAudioRingBuffer& ring, int64_t start, uint32_t frames) {
    const auto list = makeAudioBufferList(2, frames);
    EXPECT_TRUE(spinUntil([&] { return endOf(ring) >= start + frames; }, 10000));
    EXPECT_EQ(HYAudioRingBufferFetch(&ring, list.get(), frames, start), 0);
    const float* left = list->buffers[0].samples();
    return {left, left + frames};
}

float largestStep(const std::vector<float>& samples) {
    float largest = 0;
    for (size_t i = 1; i < samples.size(); ++i) largest = std::max(largest, std::abs(samples[i] - samples[i - 1]));
    return largest;
}

} // namespace vela::testing
