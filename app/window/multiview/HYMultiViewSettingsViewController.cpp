#include "app/window/multiview/HYMultiViewSettingsViewController.h"

#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/window/multiview/HYMultiViewViewController.h"
#include "app/window/multiview/MultiviewLayout.h"

namespace vela {

QWidget* HYMultiViewSettingsViewController::loadView() {
    QList<Choice> layouts;
    for (const MultiviewLayout& layout : MultiviewLayout::all())
        layouts.append({layout.name == "-" ? QString() : layout.name, layout.identifier});
    Form form(this);
    form.bindTo(multiview_.lock());
    form.choiceOf("Layout:", "selectedMultiviewLayout", layouts);
    form.number("Monitors:", "autoLayoutSourceCount", 1, HYMultiViewViewController::mostMonitors)
        .enabledIf("isAutoLayout");
    form.check("First monitor in full width", "exposeFirstSource").enabledIf("isAutoLayout");
    form.help(HYHelpButton::createWithHelpTopic("HYHTMultiview"));
    QWidget* view = form.view();
    view->setMinimumWidth(320);
    return view;
}

} // namespace vela
