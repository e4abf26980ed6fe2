#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/zoom/HYZoomSource.h"
#include "app/window/sourcelist/HYSourceSettingsViewController.h"
#include "platform/ui/Views.h"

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
