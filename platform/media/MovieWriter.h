#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Result.h"

#include <memory>

namespace vela {

// Writes coded samples into a container. Movies are written in fragments of half a second, so that a file cut off by a
// crash plays up to there; finished, also by a full disk, they are plain movies. What is written reaches the disk
// within seconds, and a disk that fails is noticed by then. Use it from one thread at a time.
class MovieWriter {
public:
    enum class Container { QuickTime, Mpeg4, AppleM4V, AppleM4A, Flv };
    // By extension: "mp4", "m4v", "m4a", "flv"; any other is a QuickTime movie.
    static Container containerForPath(const QString& path);

    // Adds nothing to the disk yet.
    explicit MovieWriter(Container container);
    ~MovieWriter(); // what is not finished stays as it is

    // Before the start; answers the track's number, or why the container cannot hold it.
    Result<int> addTrack(const std::shared_ptr<const FormatDescription>& format);
    void setMetadata(const QVariantMap& metadata); // "title", "artist", "album", "comment", …

    // Creates the file, or replaces it.
    Result<void> start(const QString& path);
    // Samples of one track in decoding order; the tracks may run up to some seconds apart.
    Result<void> append(int track, const SampleBufferRef& sample);
    // The file is complete when it returns, and on the disk. With a disk that needs more than three seconds for that,
    // the work goes on elsewhere, the fragments play meanwhile, and `failed` hears if the disk loses something yet.
    Result<void> finish(std::function<void(const Error&)> failed = {});
    int64_t bytesWritten() const;
    // Where the file lies now, for somebody may have moved it; empty once it was deleted.
    QString path() const;
    // False once its disk was pulled out, which writes may not notice for long.
    bool isDiskThere() const;
    // Opens a second descriptor of the file, for the caller to close. Below 0 when there is none.
    int openAgain() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace vela
