#include "platform/media/Deinterlacer.h"

#include "platform/threads/Log.h"

#include <QLibrary>

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
#include <libavutil/frame.h>
}

namespace vela {

namespace {

// FFmpeg's filters bring thirty other libraries along, which would lengthen every launch. So they are opened with the
// first film that needs them.
struct Filters {
    template <typename Function> Function find(const char* name) {
        const auto found = reinterpret_cast<Function>(library.resolve(name));
        isComplete = isComplete && found;
        return found;
    }

    QLibrary library{QStringLiteral("avfilter"), LIBAVFILTER_VERSION_MAJOR};
    bool isComplete = true;
    decltype(&avfilter_graph_alloc) makeGraph = find<decltype(makeGraph)>("avfilter_graph_alloc");
    decltype(&avfilter_graph_free) freeGraph = find<decltype(freeGraph)>("avfilter_graph_free");
    decltype(&avfilter_graph_config) configure = find<decltype(configure)>("avfilter_graph_config");
    decltype(&avfilter_graph_create_filter) make = find<decltype(make)>("avfilter_graph_create_filter");
    decltype(&avfilter_get_by_name) named = find<decltype(named)>("avfilter_get_by_name");
    decltype(&avfilter_link) link = find<decltype(link)>("avfilter_link");
    decltype(&av_buffersrc_add_frame) add = find<decltype(add)>("av_buffersrc_add_frame");
    decltype(&av_buffersink_get_frame) take = find<decltype(take)>("av_buffersink_get_frame");
};

const Filters& filters() {
    static const auto& filters = *new Filters;
    return filters;
}

MediaTime half(const MediaTime& time) {
    return {time.value, time.timescale * 2};
}

} // namespace

Deinterlacer::~Deinterlacer() {
    if (graph_) filters().freeGraph(&graph_);
}

bool Deinterlacer::open(const AVFrame& first) {
    const Filters& lib = filters();
    if (!lib.isComplete || !(graph_ = lib.makeGraph())) return false;
    graph_->nb_threads = 1; // for it is quicker than the decoder, which has its own
    // The times are the numbers of the pictures: those that come out count in halves.
    const auto input = QStringLiteral("video_size=%1x%2:pix_fmt=%3:time_base=1/1")
                           .arg(first.width)
                           .arg(first.height)
                           .arg(first.format)
                           .toLatin1();
    AVFilterContext* fields = nullptr;
    const auto make = [&](AVFilterContext** filter, const char* name, const char* options) {
        return lib.make(filter, lib.named(name), name, options, nullptr, graph_) >= 0;
    };
    return make(&source_, "buffer", input.constData()) && make(&fields, "bwdif", "mode=send_field:deint=interlaced") &&
           make(&sink_, "buffersink", nullptr) && lib.link(source_, 0, fields, 0) >= 0 &&
           lib.link(fields, 0, sink_, 0) >= 0 && lib.configure(graph_, nullptr) >= 0;
}

bool Deinterlacer::add(const FilmTrack::Picture& picture) {
    if (!picture)
        return !hasFailed_ && graph_ && !std::exchange(hasEnded_, true) && filters().add(source_, nullptr) >= 0;
    const auto kind = std::tuple(picture.frame->width, picture.frame->height, picture.frame->format);
    const bool isOther = std::exchange(kind_, kind) != kind; // broadcasts change in the middle
    if (isOther && graph_) filters().freeGraph(&graph_);
    if (isOther && !hasFailed_ && !open(*picture.frame)) {
        hasFailed_ = true;
        velaLog(LogMovies, 1,
                QStringLiteral("An interlaced film is shown as it is, for FFmpeg's filters can't be used."));
    }
    const LibavPtr<AVFrame> frame(hasFailed_ ? nullptr : av_frame_clone(picture.frame.get()));
    if (!frame) return false;
    frame->pts = count_;
    SampleTiming& timing = times_[count_++] = picture.timing;
    if (frame->interlaced_frame && timing.duration.isNumeric()) timing.duration = half(timing.duration);
    return filters().add(source_, frame.get()) >= 0;
}

FilmTrack::Picture Deinterlacer::take() {
    LibavPtr<AVFrame> frame(av_frame_alloc());
    if (!graph_ || hasFailed_ || !frame || filters().take(sink_, frame.get()) < 0) return {};
    const int64_t number = frame->pts / 2;
    times_.erase(times_.begin(), times_.lower_bound(number));
    SampleTiming timing = times_[number];
    if (frame->pts % 2 && timing.duration.isNumeric())
        timing.presentationTime = timing.presentationTime + timing.duration;
    return {std::shared_ptr<const AVFrame>(frame.release(), LibavDeleter()), timing};
}

} // namespace vela
