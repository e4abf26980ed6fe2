#include "app/kinds/media/movies/views/HYMovieInOutPointSelectionViewController.h"

#include "app/base/files/HYTimeCodeFormatter.h"
#include "app/base/uikit/controls/fields/LXJogWheel.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "platform/ui/TextField.h"

namespace vela {

constexpr double partsOfCount = 100'000;

HYMovieInOutPointSelectionViewController::HYMovieInOutPointSelectionViewController(const MediaTime& duration,
                                                                                   std::optional<double> frameRate)
    : duration_(duration), audioMode_(!frameRate), rate_(frameRate.value_or(1000)) {}

QWidget* HYMovieInOutPointSelectionViewController::loadView() {
    Form form(this);
    in_ = addEditor(form, "In Point:", TimePointType::In);
    out_ = addEditor(form, "Out Point:", TimePointType::Out);
    out_.wheel->doubleClickValue = countOf(duration_);
    return form.view();
}

auto HYMovieInOutPointSelectionViewController::addEditor(Form& form, const QString& label, TimePointType type)
    -> Editor {
    using Format = HYTimeCodeFormatter::SubSecondsFormat;
    const Editor editor{new TextField, new LXJogWheel, std::make_shared<HYTimeCodeFormatter>()};
    editor.formatter->subSecondsFormat = audioMode_ ? Format::Milliseconds : Format::Frames;
    editor.formatter->frameRate = uint64_t(std::max(1.0, std::ceil(rate_)));
    editor.field->setObjectName(type == TimePointType::In ? "inPoint" : "outPoint");
    editor.field->setFormatter(editor.formatter);
    editor.field->setFixedWidth(Form::labelWidth);
    editor.field->onCommand = [](TextField::Command command) { return command == TextField::Command::Escape; };
    editor.wheel->takeArrowKeysOf(editor.field);
    editor.wheel->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    FormRow* row = &form.row(label, editor.field).add(editor.wheel);
    QObject::connect(editor.field, &TextField::valueCommitted, [weak = weakOf(this), type, field = editor.field] {
        if (const auto self = weak.lock()) self->updateTimePoint(type, field->objectValue().toDouble());
    });
    QObject::connect(editor.wheel, &LXJogWheel::turned, [weak = weakOf(this), type, row](double count) {
        row->setError({});
        if (const auto self = weak.lock()) self->updateTimePoint(type, count);
    });
    return editor;
}

// Rounded, or a whole count that came from here could be shown as the one before.
double HYMovieInOutPointSelectionViewController::countOf(const MediaTime& time) const {
    return std::round(time.seconds() * rate_ * 1000) / 1000;
}

void HYMovieInOutPointSelectionViewController::setRange(const TimeRange& range) {
    const double in = countOf(range.start), out = countOf(range.end());
    in_.show(in, 0, out);
    out_.show(out, in, countOf(duration_));
}

void HYMovieInOutPointSelectionViewController::Editor::show(double count, double least, double most) const {
    wheel->minValue = least;
    wheel->maxValue = std::max(least, most);
    wheel->setDoubleValue(count);
    formatter->minFrames = uint64_t(least);
    formatter->maxFrames = uint64_t(most);
    field->setObjectValue(count);
}

void HYMovieInOutPointSelectionViewController::updateTimePoint(TimePointType type, double count) {
    const auto timescale = int32_t(std::min<double>(rate_ * partsOfCount, INT32_MAX));
    if (timescale > 0 && inOutPointSelectionDidChange)
        inOutPointSelectionDidChange(type, MediaTime::fromSeconds(count / rate_, timescale));
}

} // namespace vela
