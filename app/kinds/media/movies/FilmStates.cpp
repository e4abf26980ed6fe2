#include "app/kinds/media/movies/FilmStates.h"

#include "app/kinds/media/movies/HYMoviePlayerSource.h"

namespace vela {

void FilmState::setRange(const TimeRange& range) const {
    if (playback_) playback_->setRange(range);
}

bool FilmState::bringFirstPicture() const {
    if (playback_ && !player_.source().unfilteredVideoFrame())
        if (const auto picture = playback_->firstPicture()) player_.source().showPicture(*picture);
    return true;
}

void FilmState::followTarget(HYRenderingTarget, HYRenderingTarget) {
    player_.source().showCover();
    player_.begin();
}

void IdleFilm::followTarget(HYRenderingTarget, HYRenderingTarget) {
    player_.source().showCover();
    player_.begin(place_);
}

// ---- Playing

void PlayingFilm::pause() {
    if (playback_) playback_->pause();
    player_.enter<StillFilm>(playback_, !playback_);
}

void PlayingFilm::followTarget(HYRenderingTarget before, HYRenderingTarget now) {
    const auto& source = player_.source();
    const bool resumes = source.playbackMode() == HYMoviePlaybackModeResume && before == HYRenderingTargetProgram;
    if (resumes && playback_ && source.movieRemainingTime() > 0) return pause();
    FilmState::followTarget(before, now);
}

void PlayingFilm::cycle(double time, double frameDuration) {
    if (!playback_) return;
    playback_->setLoops(player_.source().loops());
    const MoviePlayback::Step step = playback_->advance(time, frameDuration);
    if (step.picture) player_.source().showPicture(*step.picture);
    if (!step.hasEnded)
        player_.source().showTime(step.fileTime);
    else if (step.error || step.isEmpty)
        player_.fail(step.error);
    else
        player_.end();
}

// ---- Still

void StillFilm::play() {
    if (std::exchange(staysStill_, false))
        showSought();
    else if (!sought_ && (playback_ || isOpening_))
        player_.enter<PlayingFilm>(isOpening_ ? nullptr : playback_);
    else
        player_.begin(sought_.value_or(MediaTime::zero()));
}

// One place after the other, however fast the user drags.
void StillFilm::showSought() {
    if (!sought_ || player_.source().renderingTarget() == HYRenderingTargetNone) return;
    showsSought_ = isOpening_ || awaitsPicture_;
    if (showsSought_) return;
    isOpening_ = awaitsPicture_ = true;
    player_.open(*std::exchange(sought_, std::nullopt));
}

void StillFilm::didOpen(const Playback& playback) {
    FilmPlayer::letGo(std::exchange(playback_, playback));
    isOpening_ = false;
}

void StillFilm::cycle(double time, double frameDuration) {
    if (isOpening_ || !std::exchange(awaitsPicture_, false)) return;
    const MoviePlayback::Step step = playback_->advance(time, frameDuration);
    playback_->pause();
    if (step.picture) player_.source().showPicture(*step.picture);
    player_.source().showTime(step.fileTime);
    if (showsSought_) showSought();
}

void StillFilm::followTarget(HYRenderingTarget before, HYRenderingTarget now) {
    const auto& source = player_.source();
    // Only what was heard can play on: a playback for the preview has no sound.
    const bool resumes =
        source.playbackMode() == HYMoviePlaybackModeResume && playback_ && source.movieRemainingTime() > 0;
    const bool isCued = now == HYRenderingTargetProgram && (sought_ || playback_ || isOpening_);
    if (isCued && resumes && !sought_)
        player_.enter<PlayingFilm>(playback_);
    else if (isCued) // what rounding took is added, or the picture before would come
        player_.begin(sought_.value_or(source.playbackTime() + MediaTime(1, 600)));
    else if (!resumes)
        FilmState::followTarget(before, now);
}

} // namespace vela
