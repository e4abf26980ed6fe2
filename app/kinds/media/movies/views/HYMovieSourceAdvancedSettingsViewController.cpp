#include "app/kinds/media/movies/views/HYMovieSourceAdvancedSettingsViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "app/kinds/media/movies/HYMoviePlayerSource.h"
#include "app/kinds/media/movies/views/HYMovieInOutPointSelectionViewController.h"
#include "app/kinds/media/movies/views/HYThumbnailStripGenerator.h"
#include "app/kinds/media/movies/views/MoviePreviewView.h"
#include "app/kinds/media/views/HYMovieSourceSettingsViewController.h"
#include "platform/frames/PictureRotation.h"
#include "platform/media/PreviewPlayer.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

using Controller = HYMovieSourceAdvancedSettingsViewController;

const bool added = addView<HYMoviePlayerSource, Controller>(MovieAdvancedSettingsRole);

AssetRef assetAt(const QString& path) {
    const auto open = [path] { return Asset::open(path).valueOr(nullptr); };
    return lookAtFile(path, briefPatience, open).value_or(nullptr);
}

} // namespace

Controller::HYMovieSourceAdvancedSettingsViewController(const Ref<HYMoviePlayerSource>& source)
    : source_(source),
      path_(source->fileReference() ? source->fileReference()->pathToRead() : QString()),
      asset_(assetAt(path_)),
      duration_(source->assetTimeRange().duration.isNumeric() ? source->assetTimeRange().duration : MediaTime::zero()) {
    addAction("playButtonClicked:", [this](const ActionSender&) { playButtonClicked(); });
    if (!asset_ || !asset_->firstTrack(MediaType::Video)) return;
    imageGenerator_ = std::make_unique<ImageGenerator>(asset_);
    imageGenerator_->setAppliesPreferredTrackTransform(true);
    imageGenerator_->setMaximumSize(2 * MoviePreviewView::pictureSize);
}

Controller::~HYMovieSourceAdvancedSettingsViewController() = default;

// ---- The view

QWidget* Controller::loadView() {
    rangeSelectionVC_ = make<HYMovieRangeSelectionViewController>(asset_, duration_);
    rangeSelectionVC_->delegate = refOf(this);
    inOutSelectionVC_ = make<HYMovieInOutPointSelectionViewController>(
        duration_, imageGenerator_ ? std::optional(source_->nominalFrameRate()) : std::nullopt);
    inOutSelectionVC_->inOutPointSelectionDidChange = [this](TimePointType point, const MediaTime& time) {
        rangeSelectionDidDrag(point, time);
    };
    audioVC_ = make<HYPreviewAudioViewController>(monitorSettings_);
    gainObserver_ = source_->gain.observe(
        audioVC_.get(), [monitor = audioVC_.get()](double gain) { monitor->setGain(float(gain)); }, New | Initial);
    playButton_ = symbolButton("TransportPlay", "playButtonClicked:", "Play or stop the preview",
                               imageGenerator_ ? 44 : FormRow::controlHeight);
    playButton_->setBordered(true);

    Form form(this);
    FormRow& head = form.wide(titleLabel_ = new Label({}, Font::Name));
    form.wide(detailsLabel_ = new Label({}, Font::Note, Tone::Secondary));
    if (imageGenerator_)
        form.wide(previewView_ = new MoviePreviewView(playButton_));
    else
        head.add(playButton_);
    const bool canTrim = duration_ > MediaTime::zero();
    form.child(rangeSelectionVC_).setEnabled(canTrim);
    form.child(inOutSelectionVC_).setEnabled(canTrim);
    if (!canTrim) form.note("The file does not tell how long it is, so it can't be trimmed.");
    form.gap();
    form.child(audioVC_).shownIf("hasAudio");
    createPlayer();
    return form.view();
}

void Controller::viewWillAppear() {
    rangeObserver_ = source_->playbackRange.observe(this, [this](const TimeRange&) { showRange(); });
    titleLabel_->setText(source_->name());
    showRange();
    updatePreview(range().start);
}

TimeRange Controller::range() const {
    const TimeRange range = source_->playbackRange;
    return range.end().isNumeric() ? range : TimeRange{MediaTime::zero(), duration_};
}

void Controller::showRange() {
    rangeSelectionVC_->setRange(range());
    rangeSelectionVC_->setPlayheadPosition(range().start);
    inOutSelectionVC_->setRange(range());
    detailsLabel_->setText(source_->summaryLine());
}

// Pictures are made one at a time, so that fast scrubbing thins them out; the last one is always made.
void Controller::updatePreview(const MediaTime& time) {
    if (!imageGenerator_) return;
    waitingImageTime_ = isMakingImage_ ? time : MediaTime();
    if (std::exchange(isMakingImage_, true)) return;
    imageGenerator_->generateImages({time}, [weak = weakOf(this)](const MediaTime&, const PixelBufferRef& image,
                                                                  const MediaTime&, ImageGenerator::Result result,
                                                                  const Error& error) {
        Queue::main().async([weak, picture = thumbnailOf(image, result, error)] {
            const auto self = weak.lock();
            if (!self || !self->isViewLoaded()) return;
            self->isMakingImage_ = false;
            if (!picture.isNull() && !self->isPlaying_) self->previewView_->setPicture(picture);
            if (const MediaTime next = self->waitingImageTime_; next.isValid()) self->updatePreview(next);
        });
    });
}

// ---- Trimming

void Controller::selectTimePoint(TimePointType point, const MediaTime& time) {
    const TimeRange before = range();
    const MediaTime start = point == TimePointType::In ? std::min(time, before.end()) : before.start;
    const MediaTime end = point == TimePointType::Out ? std::max(time, before.start) : before.end();
    source_->playbackRange = TimeRange{start, end - start};
    showRange();
    const auto show = source_->show();
    if (!show || range() == before) return;
    const auto exchange = [weak = Weak<Show>(show), identifier = source_->identifier()](const QString&,
                                                                                        const QVariant& range) {
        const auto owner = weak.lock();
        const auto found = std::dynamic_pointer_cast<HYMoviePlayerSource>(
            owner ? owner->sourceRepository->sourceForIdentifier(identifier) : nullptr);
        if (!found) return range;
        const TimeRange had = found->playbackRange;
        found->playbackRange = range.value<TimeRange>();
        return QVariant::fromValue(had);
    };
    undo_[point == TimePointType::Out].didEdit(show->undo, source_->identifier() + "/range",
                                               QVariant::fromValue(before), exchange, source_->name() + " Trim");
}

void Controller::rangeSelectionDidDrag(TimePointType point, const MediaTime& time) {
    selectTimePoint(point, time);
    updatePreview(time);
}

void Controller::rangeSelectionDidEndDrag(TimePointType point, const MediaTime& time) {
    selectTimePoint(point, time);
    playerWasPlayingBeforeScrubbing_ = false;
    const MediaTime second(600, 600), start = point == TimePointType::In ? range().start : range().end() - second;
    startPlayer(start, start + second);
}

void Controller::startScrubbing(const MediaTime& time) {
    playerWasPlayingBeforeScrubbing_ = isPlaying_;
    if (isPlaying_) stopPlayer();
    updatePreview(time);
}

void Controller::playheadDidEndDrag(const MediaTime& time) {
    if (std::exchange(playerWasPlayingBeforeScrubbing_, false)) startPlayer(time);
}

// ---- Playing

void Controller::createPlayer() {
    player_ = make<PreviewPlayer>(path_);
    audioVC_->setPlayer(player_);
    timeObserver_ = player_->addPeriodicTimeObserver(0.025, [this](const MediaTime& time) {
        if (isPlaying_) rangeSelectionVC_->setPlayheadPosition(time);
    });
    failureObserver_ = player_->rate.observe(this, [this](double) {
        if (player_->error() && isPlaying_) stopPlayer();
    });
    if (!previewView_) return;
    const auto orientation = VideoOrientation(asset_->firstTrack(MediaType::Video)->orientation());
    const auto isWaiting = std::make_shared<std::atomic<bool>>(); // a picture for a main thread that is busy
    player_->setVideoHandler([weak = weakOf(this), orientation, isWaiting](const SampleBufferRef& sample) {
        if (!sample->image || isWaiting->exchange(true)) return;
        PixelBufferRef image = PixelBuffer::bgra(sample->image);
        if (image && orientation != VideoOrientation::Upright)
            if (auto upright = rotatePixelBuffer(image, orientation)) image = std::move(upright);
        Queue::main().async([weak, isWaiting, picture = PixelBuffer::image(image)] {
            *isWaiting = false;
            if (const auto self = weak.lock(); self && self->isPlaying_) self->previewView_->setPicture(picture);
        });
    });
}

void Controller::startPlayer(const MediaTime& start, const MediaTime& stop) {
    if (player_->error()) createPlayer();
    const TimeRange within = range();
    const auto clamped = [&](const MediaTime& time) { return std::clamp(time, within.start, within.end()); };
    const MediaTime end = stop.isNumeric() ? clamped(stop) : within.end();
    const bool loops =
        !stop.isNumeric() && source_->playbackMode() == HYMoviePlaybackModeLoop && within.duration > MediaTime::zero();
    player_->pause();
    player_->setForwardPlaybackEndTime(duration_ > MediaTime::zero() ? end : MediaTime());
    player_->setEndHandler([this, loops] {
        if (!isPlaying_) return;
        loops ? startPlayer(range().start) : stopPlayer();
        updatePreview(range().start);
    });
    isPlaying_ = true;
    playButton_->setIcon(imageNamed("TransportPause"));
    player_->seek(clamped(start), [weak = weakOf(this), run = ++run_](bool finished) {
        if (const auto self = weak.lock(); self && finished && self->run_ == run) self->player_->play();
    });
}

void Controller::stopPlayer() {
    ++run_;
    isPlaying_ = false;
    player_->pause();
    playButton_->setIcon(imageNamed("TransportPlay"));
    rangeSelectionVC_->setPlayheadPosition(range().start);
}

void Controller::playButtonClicked() {
    if (!isPlaying_) return startPlayer(rangeSelectionVC_->playheadPosition());
    stopPlayer();
    updatePreview(range().start);
}

} // namespace vela
