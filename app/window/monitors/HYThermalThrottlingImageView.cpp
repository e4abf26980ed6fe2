#include "app/window/monitors/HYThermalThrottlingImageView.h"

#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/window/monitors/HYThermalThrottlingObserver.h"
#include "platform/ui/Images.h"

namespace vela {

namespace {

// The pictures are named for a step less than they stand for.
constexpr struct {
    const char *image, *text;
} levels[] = {
    {"ThermalThrottlingNominal", "The computer works at full speed."},
    {"ThermalThrottlingFair", "It is hot and slows down. Frames may be dropped."},
    {"ThermalThrottlingCritical", "It is too hot and may switch itself off. Cool it, or make the show lighter."}};

int levelOf(const QVariant& thermalState) {
    return std::clamp(thermalState.toInt() - 1, 0, 2);
}

class HYThermalThrottlingDescriptionViewController : public ViewController {
    QWidget* loadView() override {
        Form form(this);
        form.bindTo(refOf(&HYThermalThrottlingObserver::shared())).section("Temperature");
        for (int level = 0; level < 3; ++level) {
            auto* icon = new QLabel;
            icon->setPixmap(imageNamed(levels[level].image).pixmap(16));
            icon->setFixedSize(16, 16);
            FormRow& row = form.wide(icon).add(wrappingLabel(levels[level].text, Font::Text, Tone::Primary));
            row.follow("thermalState",
                       [&row, level](const QVariant& state) { row.setEnabled(levelOf(state) == level); });
        }
        form.help(HYHelpButton::createWithHelpTopic("HYHTThermalThrottling"));
        QWidget* view = form.view();
        view->setFixedWidth(300);
        return view;
    }
};

} // namespace

HYThermalThrottlingImageView::HYThermalThrottlingImageView() {
    setBordered(false);
    setToolTip("Temperature of the computer");
    observation_ =
        HYThermalThrottlingObserver::shared().observe("thermalState", New | Initial, [this](const Change& change) {
            setIcon(imageNamed(levels[levelOf(change.newValue)].image));
        });
    connect(this, &Button::clicked, this, [this] {
        description_ = make<Popover>(make<HYThermalThrottlingDescriptionViewController>());
        description_->show(this, Popover::Edge::Bottom);
    });
}

} // namespace vela
