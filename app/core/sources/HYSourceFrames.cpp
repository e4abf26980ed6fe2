// The way of a source's frames, from its producer to those who draw them.
#include "app/base/files/HYMovieUtilities.h"
#include "app/core/rendering/HYAsyncImageBufferUploader.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/base/AwaitedSource.h"
#include "app/core/sources/base/FrameSchedule.h"
#include "app/core/sources/base/SourceFilters.h"
#include "app/core/sources/base/SourceStatistics.h"
#include "platform/data/UserDefaults.h"
#include "platform/frames/PixelConversion.h"
#include "platform/threads/HostClock.h"

namespace vela {

// The producer's own pixels; other frames would have to be drawn for this.
static PixelBufferRef producedPixels(const VideoFrameRef& frame) {
    return dynamic_cast<const NMCoreVideoFrame*>(frame.get()) ? frame->imageBuffer() : nullptr;
}

// With this setting nobody gets to see a 4:2:2 picture.
static VideoFrameRef compatibleFrame(const VideoFrameRef& frame) {
    const PixelBufferRef pixels = producedPixels(frame);
    if (!pixels || pixels->format() != PixelFormat::UYVY) return frame;
    if (!UserDefaults::standard().boolValue(QStringLiteral("UseYUVCrashFix"))) return frame;
    const PixelBufferRef converted = convertedPixels(pixels, PixelFormat::ARGB);
    if (!converted) return frame;
    auto result = std::make_shared<NMCoreVideoFrame>(converted);
    result->setPresentationTimestamp(frame->presentationTimestamp());
    result->setDuration(frame->duration());
    return result;
}

void HYSource::setVideoFrameAndApplyFilter(const VideoFrameRef& incoming) {
    const VideoFrameRef frame = compatibleFrame(incoming);
    const uint64_t ticket = schedule_->drawTicket(); // before `active` is read: a deactivation in between voids it
    unfilteredVideoFrame_ = frame;
    if (!shouldUseFrameScheduler()) awaited_ = ticket;
    statistics_->frameDidArrive(frame ? frame->presentationTimestamp() : MediaTime(), hostTime());
    for (const auto& delegate : delegates_.all()) delegate->videoSourceDidReceiveFrame(*this, frame);
    passOn(frame, ticket);
}

void HYSource::passOn(const VideoFrameRef& frame, uint64_t ticket) {
    if (!active() && !worksUnseen()) return;
    const auto whenReady = [weak = weakOf(this), ticket](const VideoFrameRef& ready) {
        if (const auto self = weak.lock()) self->frameIsReady(ready, ticket);
    };
    if (filterChain_->apply(frame, whenReady)) return;
    if (const PixelBufferRef pixels = producedPixels(frame))
        bufferUploader_->uploadImageBuffer(pixels, [whenReady, frame](const PixelBufferRef&) { whenReady(frame); });
    else
        frameIsReady(frame, ticket);
}

void HYSource::cycleWithLayerTime(double time, double frameDuration) {
    constexpr double standing = 0.1; // s; until then the next frame is soon there
    if (filterChain_->clock.advance(time)) filterAgainIfDue(standing, frameDuration);
}

void HYSource::filterAgainIfDue(double standing, double frameDuration) {
    const auto reason = filterChain_->reasonToDraw(standing, frameDuration);
    if (reason == SourceFilters::Reason::None) return;
    // Who waits for the first picture gets what was changed before. What moves has no last one, nor has a filter that
    // draws with a camera.
    const auto* onDemand = dynamic_cast<const FirstPictureOnDemand*>(this);
    const bool isAwaited = !onDemand || !onDemand->holdsFirstPicture() ||
                           (reason == SourceFilters::Reason::Change && !filterChain_->isUpToDate.exchange(true));
    VideoFrameRef frame;
    do { // a new one that comes meanwhile may have had to make room for this
        const uint64_t ticket = schedule_->drawTicket();
        frame = unfilteredVideoFrame();
        if (isAwaited) awaited_ = ticket;
        passOn(frame, ticket);
    } while (frame != unfilteredVideoFrame());
}

bool HYSource::bringFilteredPicture() {
    if (schedule_->hasPassed(awaited_)) filterAgainIfDue(0, 0); // else it is on its way
    return schedule_->hasPassed(awaited_);
}

void HYSource::beginWithNewestPicture() {
    const VideoFrameRef newest = unfilteredVideoFrame();
    scheduleVideoFrame(filters.isEmpty() ? newest : nullptr);
    // One that stands still is kept for a filter that is added later.
    if (newest && (!filters.isEmpty() || !shouldUseFrameScheduler())) setVideoFrameAndApplyFilter(newest);
}

void HYSource::scheduleVideoFrame(const VideoFrameRef& frame) {
    filterChain_->forgetFrame();
    frameIsReady(frame, schedule_->drawTicket());
}

void HYSource::frameIsReady(const VideoFrameRef& frame, uint64_t ticket) {
    if (!schedule_->add(frame, ticket, shouldUseFrameScheduler())) return;
    if (!frame) resetScheduledFrameBuffer();
    for (const auto& delegate : delegates_.all()) delegate->videoSourceDidScheduleFrame(*this, frame);
}

void HYSource::resetScheduledFrameBuffer() {
    // A still picture on its way through the filters is not sent again.
    if (shouldUseFrameScheduler()) schedule_->reset();
}

VideoFrameRef HYSource::getVideoFrameForTime(double time) {
    return schedule_->frameForTime(time);
}

VideoFrameRef HYSource::videoFrame() const {
    return schedule_->latest();
}

QSize HYSource::expectedVideoFrameSize() const {
    const VideoFrameRef frame = unfilteredVideoFrame();
    return frame ? frame->videoSize() : QSize(0, 0);
}

QVariantMap HYSource::getPerformanceData() const {
    if (!hasVideo()) return {};
    QMap<QString, double> filterTimes;
    for (const auto& filter : filters())
        filterTimes.insert(filter->identifier(), double(filter->averagedTimeRequiredToRender()) / 1e9);
    QVariantMap data = statistics_->performanceData(filterTimes, hostTime());
    const VideoFrameRef frame = videoFrame();
    data.insert(QStringLiteral("VideoSize"),
                frame ? HYMovieUtilities::sharedUtilities().displayValueForVideoDimensions(frame->videoSize())
                      : QStringLiteral("n/a"));
    return data;
}

} // namespace vela
