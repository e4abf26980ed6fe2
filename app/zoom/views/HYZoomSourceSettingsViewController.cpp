#include "controls/kit/Fonts.h"
#include "controls/kit/Form.h"
#include "ui/Views.h"
#include "views/HYSourceSettingsViewController.h"
#include "zoom/HYZoomSource.h"

namespace vela {

class HYZoomSourceSettingsViewController : public HYSourceSettingsViewController {
    QWidget* loadView() override {
        Form form(this, Form::Style::SourceCard);
        form.wide(wrappingLabel(HYZoomSource::unavailableText));
        return form.view();
    }
};

static const bool added = addView<HYZoomSource, HYZoomSourceSettingsViewController>();

} // namespace vela
