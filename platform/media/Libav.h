#pragma once

#include "platform/frames/MediaTime.h"
#include "platform/object/Result.h"

#include <QSize>
#include <atomic>
#include <climits>
#include <memory>

// What the sources of this folder share of FFmpeg.

struct AVCodecContext;
struct AVFormatContext;
struct AVFrame;
struct AVPacket;
struct AVRational;
struct AVStream;
struct SwrContext;
struct SwsContext;

namespace vela {

struct LibavDeleter {
    void operator()(AVCodecContext* context) const;
    void operator()(AVFormatContext* context) const; // opened for reading
    void operator()(AVFrame* frame) const;
    void operator()(AVPacket* packet) const;
    void operator()(SwrContext* context) const;
    void operator()(SwsContext* context) const;
};
template <typename T> using LibavPtr = std::unique_ptr<T, LibavDeleter>;

// An error whose text says what could not be done and, for the code of a library call, why.
Error mediaError(const QString& what, int code = 0);

MediaTime mediaTime(int64_t value, AVRational base);
int64_t streamTime(const MediaTime& time, AVRational base);
// How long a decoded frame lasts, in its stream's time base, or 0.
int64_t durationOf(const AVFrame& frame);

// Opens a file for reading, with its streams known. Nothing else is opened, whatever the file refers to.
// Streams other than `onlyStream` are not read when one is given. Reading ends early once `*isCancelled`.
Result<LibavPtr<AVFormatContext>> openMediaFile(const QString& path, int onlyStream = -1,
                                                const std::atomic<bool>* isCancelled = nullptr);
// Like `av_read_frame`, but what makes no sense at the very end of a file is its end.
int readPacket(AVFormatContext& file, AVPacket& packet);
enum class DecoderThreads { Many, Few };
// `size` is that of the pictures, for a stream that doesn't know it yet. Larger ones than `mostPixels` are not decoded.
Result<LibavPtr<AVCodecContext>> openDecoder(const AVStream* stream, DecoderThreads threads, QSize size = {},
                                             int64_t mostPixels = INT_MAX);

} // namespace vela
