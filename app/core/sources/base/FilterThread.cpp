#include "app/core/sources/base/FilterThread.h"

#include "app/core/rendering/compositions/HYFilter.h"
#include "platform/threads/HostClock.h"

namespace vela {

struct FilterThread::State {
    void keepOnly(const Filters& filters) {
        for (const auto& filter : std::exchange(rendered, filters))
            if (!filters.contains(filter)) filter->finishFiltering();
    }

    std::atomic<bool> isStopping = false;
    Filters rendered; // on the thread
};

// Null when a filter could not draw: better no new picture than one that shows what a filter was to hide.
static VideoFrameRef renderFiltersOnFrame(const NMVideoFrame& frame, double time,
                                          const FilterThread::Filters& filters) {
    Image picture = frame.videoFrame();
    QSize size = frame.videoSize();
    PixelBufferRef pixels;
    for (const auto& filter : filters) {
        filter->setPictureBefore(pixels);
        pixels = filter->filteredPicture(picture, size, time);
        if (!pixels) return nullptr;
        picture = pixels;
        size = pixels->size();
    }
    auto result = std::make_shared<NMCoreVideoFrame>(pixels);
    result->setPresentationTimestamp(frame.presentationTimestamp());
    result->setDuration(frame.duration());
    return result;
}

FilterThread::FilterThread(const QString& sourceName)
    : state_(std::make_shared<State>()),
      thread_(QStringLiteral("velaCast:%1:SourceFilterRenderingThread").arg(sourceName)),
      slots_([this](Block work) { thread_.post(std::move(work)); }) {}

FilterThread::~FilterThread() {
    stop();
}

bool FilterThread::offer(const VideoFrameRef& frame, double time, const Filters& filters, Done done) {
    return slots_.offer([state = state_, frame, time, filters, done = std::move(done)] {
        if (state->isStopping) return;
        const double start = hostSeconds();
        state->keepOnly(filters);
        if (const auto result = renderFiltersOnFrame(*frame, time, filters)) done(result, hostSeconds() - start);
    });
}

void FilterThread::keepOnly(const Filters& filters) {
    thread_.post([state = state_, filters] { state->keepOnly(filters); });
}

void FilterThread::stop() {
    state_->isStopping = true;
    keepOnly({});
    thread_.stop();
}

} // namespace vela
