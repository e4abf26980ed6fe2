#pragma once

#include "app/kinds/media/movies/views/TimePointType.h"
#include "platform/frames/MediaTime.h"
#include "platform/ui/ViewController.h"

namespace vela {

class Form;
class HYTimeCodeFormatter;
class LXJogWheel;
class TextField;

// A time code and a jog wheel for each of the in and out points. It counts frames, or milliseconds for a sound.
class HYMovieInOutPointSelectionViewController : public ViewController {
public:
    // Without a frame rate it is a sound.
    HYMovieInOutPointSelectionViewController(const MediaTime& duration, std::optional<double> frameRate);

    // The owner answers with the range that has come of it.
    std::function<void(TimePointType, const MediaTime&)> inOutPointSelectionDidChange;
    void setRange(const TimeRange& range); // once the view is loaded

protected:
    QWidget* loadView() override;

private:
    struct Editor {
        TextField* field = nullptr;
        LXJogWheel* wheel = nullptr;
        std::shared_ptr<HYTimeCodeFormatter> formatter;
        void show(double count, double least, double most) const;
    };
    Editor addEditor(Form& form, const QString& label, TimePointType type);
    void updateTimePoint(TimePointType type, double count);
    double countOf(const MediaTime& time) const;

    const MediaTime duration_;
    const bool audioMode_;
    const double rate_; // counts in a second
    Editor in_, out_;
};

} // namespace vela
