#include "platform/media/Deinterlacer.h"

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
}

namespace vela {

namespace {

MediaTime half(const MediaTime& time) {
    return {time.value, time.timescale * 2};
}

} // namespace

Deinterlacer::~Deinterlacer() {
    avfilter_graph_free(&graph_);
}

Result<void> Deinterlacer::open(const AVFrame& first) {
    graph_ = avfilter_graph_alloc();
    if (!graph_) return mediaError(QStringLiteral("Cannot deinterlace"), AVERROR(ENOMEM));
    graph_->nb_threads = 1; // for it is quicker than the decoder, which has its own
    // The times are the numbers of the pictures: those that come out count in halves.
    const auto input = QStringLiteral("video_size=%1x%2:pix_fmt=%3:time_base=1/1")
                           .arg(first.width)
                           .arg(first.height)
                           .arg(first.format)
                           .toLatin1();
    AVFilterContext* fields = nullptr;
    const auto make = [&](AVFilterContext** filter, const char* name, const char* options) {
        return avfilter_graph_create_filter(filter, avfilter_get_by_name(name), name, options, nullptr, graph_);
    };
    int status = make(&source_, "buffer", input.constData());
    if (status >= 0) status = make(&fields, "bwdif", "mode=send_field:deint=interlaced");
    if (status >= 0) status = make(&sink_, "buffersink", nullptr);
    if (status >= 0) status = avfilter_link(source_, 0, fields, 0);
    if (status >= 0) status = avfilter_link(fields, 0, sink_, 0);
    if (status >= 0) status = avfilter_graph_config(graph_, nullptr);
    return status < 0 ? mediaError(QStringLiteral("Cannot deinterlace"), status) : Result<void>();
}

Result<void> Deinterlacer::add(const FilmTrack::Picture& picture) {
    if (!picture) {
        const bool isFirst = graph_ && !std::exchange(hasEnded_, true);
        const int status = isFirst ? av_buffersrc_add_frame(source_, nullptr) : 0;
        return status < 0 ? mediaError(QStringLiteral("Cannot deinterlace"), status) : Result<void>();
    }
    if (!graph_)
        if (auto opened = open(*picture.frame); !opened) return opened;
    LibavPtr<AVFrame> frame(av_frame_clone(picture.frame.get()));
    if (!frame) return mediaError(QStringLiteral("Cannot deinterlace"), AVERROR(ENOMEM));
    frame->pts = count_;
    times_[count_++] = picture.timing;
    const int status = av_buffersrc_add_frame(source_, frame.get());
    return status < 0 ? mediaError(QStringLiteral("Cannot deinterlace"), status) : Result<void>();
}

FilmTrack::Picture Deinterlacer::take() {
    LibavPtr<AVFrame> frame(av_frame_alloc());
    if (!graph_ || !frame || av_buffersink_get_frame(sink_, frame.get()) < 0) return {};
    const int64_t number = frame->pts / 2;
    times_.erase(times_.begin(), times_.lower_bound(number));
    SampleTiming timing = times_[number];
    if (timing.duration.isNumeric()) {
        timing.duration = half(timing.duration);
        if (frame->pts % 2) timing.presentationTime = timing.presentationTime + timing.duration;
    }
    return {std::shared_ptr<const AVFrame>(frame.release(), LibavDeleter()), timing};
}

} // namespace vela
