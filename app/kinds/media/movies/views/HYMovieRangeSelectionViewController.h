#pragma once

#include "app/kinds/media/movies/views/TimePointType.h"
#include "platform/media/Asset.h"
#include "platform/ui/ViewController.h"

namespace vela {

class HYAudioWaveformGenerator;
class HYPlayheadControl;
class HYRangeControl;
class HYThumbnailStripGenerator;

class HYMovieRangeSelectionViewControllerDelegate {
public:
    virtual ~HYMovieRangeSelectionViewControllerDelegate() = default;
    virtual void rangeSelectionDidBeginDrag(TimePointType point, const MediaTime& time) = 0;
    virtual void rangeSelectionDidDrag(TimePointType point, const MediaTime& time) = 0;
    virtual void rangeSelectionDidEndDrag(TimePointType point, const MediaTime& time) = 0;
    virtual void playheadDidBeginDrag(const MediaTime& time) = 0;
    virtual void playheadDidDrag(const MediaTime& time) = 0;
    virtual void playheadDidEndDrag(const MediaTime& time) = 0;
};

// The whole of a film as stills, or of a sound as its waveform, with handles for the in and out points and a playhead
// below. The times that it tells are multiples of 1/600 s.
class HYMovieRangeSelectionViewController : public ViewController {
public:
    // The asset may be null.
    HYMovieRangeSelectionViewController(const AssetRef& asset, const MediaTime& duration);
    ~HYMovieRangeSelectionViewController() override;

    Weak<HYMovieRangeSelectionViewControllerDelegate> delegate;
    // To be called once the view is loaded.
    void setRange(const TimeRange& range);
    void setPlayheadPosition(const MediaTime& position);
    MediaTime playheadPosition() const;

protected:
    QWidget* loadView() override;
    void viewDidAppear() override;

private:
    void connectControls();

    const MediaTime duration_;
    std::unique_ptr<HYThumbnailStripGenerator> thumbnails_;
    std::shared_ptr<HYAudioWaveformGenerator> waveform_;
    HYRangeControl* rangeControl_ = nullptr;
    HYPlayheadControl* playheadControl_ = nullptr;
    QWidget* thumbnailStripView_ = nullptr;
};

} // namespace vela
