#pragma once

#include "platform/media/FilmTrack.h"

#include <map>

struct AVFilterContext;
struct AVFilterGraph;

namespace vela {

// Makes two whole pictures of each one that holds two fields, as they were recorded one after the other. Others pass.
// Give it what a decoder brings, and take out what there is before the next. It needs the next picture for each; for
// what cameras and cards send there is `FieldSeparator` in platform/frames. Use it from one thread at a time.
class Deinterlacer {
public:
    ~Deinterlacer();

    // An empty picture is the end, after which the last ones come out. False when nothing will come of it.
    bool add(const FilmTrack::Picture& picture);
    // Empty when there is none yet.
    FilmTrack::Picture take();

private:
    bool open(const AVFrame& first);

    std::tuple<int, int, int> kind_; // width, height and format
    AVFilterGraph* graph_ = nullptr;
    AVFilterContext *source_ = nullptr, *sink_ = nullptr;
    int64_t count_ = 0;                     // of pictures that were added
    std::map<int64_t, SampleTiming> times_; // of those that may still come out
    bool hasEnded_ = false, hasFailed_ = false;
};

} // namespace vela
