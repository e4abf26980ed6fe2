#include "app/core/outputs/HYOutputDestinationTemplate.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/outputs/HYOutputDestination.h"

#include <algorithm>
#include <deque>

namespace vela {

namespace {

std::deque<HYOutputDestinationTemplate>& records() {
    static auto* all = new std::deque<HYOutputDestinationTemplate>;
    return *all;
}

template <class Value>
const HYOutputDestinationTemplate* find(Value HYOutputDestinationTemplate::*member, const Value& value) {
    const auto found = std::ranges::find(records(), value, member);
    return found == records().end() ? nullptr : &*found;
}

} // namespace

QIcon HYOutputDestinationTemplate::defaultIcon() const {
    return numberedImage(std::nullopt, iconType, HYImageTemplatePurpose);
}

QVariantList HYOutputDestinationTemplate::parameterDescriptions() const {
    QVariantList descriptions;
    const auto fresh = make(vela::make<HYOutputDestinationContext>(nullptr));
    if (const auto settings = fresh->settings())
        settings->addOutputDestinationSettingsParameterDescriptions(descriptions);
    fresh->cleanup();
    return descriptions;
}

QList<const HYOutputDestinationTemplate*> HYOutputDestinationTemplate::all() {
    QList<const HYOutputDestinationTemplate*> sorted;
    for (const auto& record : records()) sorted.append(&record);
    std::ranges::sort(sorted, [](const auto* a, const auto* b) {
        return a->categoryKey != b->categoryKey ? a->categoryKey < b->categoryKey : a->name < b->name;
    });
    return sorted;
}

const HYOutputDestinationTemplate* HYOutputDestinationTemplate::of(const HYOutputDestination& output) {
    return find(&HYOutputDestinationTemplate::outputClass, std::type_index(typeid(output)));
}

const HYOutputDestinationTemplate* HYOutputDestinationTemplate::forClassName(const QString& className) {
    return find(&HYOutputDestinationTemplate::representedType, className);
}

const HYOutputDestinationTemplate* HYOutputDestinationTemplate::forTypeIdentifier(const QString& typeIdentifier) {
    return find(&HYOutputDestinationTemplate::typeIdentifier, typeIdentifier);
}

bool HYOutputDestinationTemplate::add(HYOutputDestinationTemplate record) {
    if (forClassName(record.representedType)) return false;
    records().push_back(std::move(record));
    return true;
}

} // namespace vela
