#include "app/window/outputlist/OutputTemplatePicker.h"

#include "app/base/uikit/controls/kit/Picker.h"
#include "app/base/uikit/controls/panes/HYUserInfoViewController.h"
#include "app/core/outputs/HYOutputDestinationTemplate.h"
#include "app/core/show/WhereToLook.h"

namespace vela {

namespace {

QList<PickerItem> templateItems() {
    QList<PickerItem> items;
    QString heading;
    for (const auto* kind : HYOutputDestinationTemplate::all()) {
        if (kind->name.isEmpty()) continue;
        if (const QString category = kind->categoryKey.section(' ', 1); std::exchange(heading, category) != category)
            items.append(PickerItem::heading(category));
        const QString hindrance = kind->unavailableReason ? kind->unavailableReason() : QString();
        items.append({.title = kind->name,
                      .image = kind->defaultIcon(),
                      .value = kind->representedType,
                      .isEnabled = hindrance.isEmpty(),
                      .toolTip = hindrance,
                      .words = kind->helpText + ' ' + kind->otherWords,
                      .hasInfo = !kind->helpText.isEmpty()});
    }
    return items;
}

const HYOutputDestinationTemplate& kindOf(const PickerItem& item) {
    return *HYOutputDestinationTemplate::forClassName(item.value.toString());
}

} // namespace

QWidget* OutputTemplatePicker::loadView() {
    auto* picker = new Picker;
    picker->setItems(templateItems());
    picker->advice = whereToLookFor;
    picker->onChoose = [this](const PickerItem& item) { onChoose(kindOf(item)); };
    picker->onInfo = [this](const PickerItem& item, const QRect& button) { showInfo(kindOf(item), button); };
    return picker;
}

void OutputTemplatePicker::showInfo(const HYOutputDestinationTemplate& kind, const QRect& at) {
    const auto text = make<HYUserInfoViewController>();
    text->labelString = kind.helpText;
    text->helpTopic = kind.helpTopic;
    info_ = make<Popover>(text);
    info_->show(view(), Popover::Edge::Right, at);
}

} // namespace vela
