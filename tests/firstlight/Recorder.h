#pragma once

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/graph/MixFetch.h"
#include "libs/mediawriters/MovieFileWriter.h"

namespace vela::testing {

// Records pictures, and the sound that the engine's program mix had at their time. Works on a queue of its own, so that
// nobody waits for sound, encoders or the disk.
class Recorder {
public:
    Recorder(const QString& path, QSize size, int rate, const Ref<HYAudioGraph>& engine);

    // The host time of the first picture. Before any `take`.
    void start(uint64_t hostTime) { start_ = hostTime; }
    // In order; returns at once.
    void take(int64_t slot, const PixelBufferRef& picture);
    // Waits until all is in the file.
    void finish();

private:
    void write(int64_t slot, const PixelBufferRef& picture);
    SampleBufferRef sound(int64_t slot) const;

    const int rate_;
    const Ref<HYAudioGraph> engine_;
    const Ref<NMMOWriter> writer_;
    const Queue queue_{QStringLiteral("Recorder")};
    uint64_t start_ = 0;
};

} // namespace vela::testing
