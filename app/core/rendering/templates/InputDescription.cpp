#include "app/core/rendering/templates/InputDescription.h"

#include "app/core/rendering/compositions/InputLabels.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"
#include "platform/composition/Port.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

namespace vela {

QVariantMap apiInputDescription(const QString& key, const QVariantMap& attributes, const QVariant& defaultValue) {
    const QVariantMap port = attributes.value(key).toMap();
    const QVariantList menu = port.value(PortAttributeMenuItemsKey).toList();
    const QString label = labelStringForInputKey(key, attributes);
    QVariantMap entry{{"key", key},
                      {"name", label.isEmpty() ? key : label},
                      {"type", nm_apiTypeForQCPortType(port.value(PortAttributeTypeKey).toString(), !menu.isEmpty())}};
    const auto add = [&](const char* name, const QVariant& value) {
        if (value.isValid()) entry.insert(QLatin1String(name), value);
    };
    const auto text = [&](const QString& prefix) {
        const auto value = stringValue(attributes.value(prefix + key));
        return value && !value->isEmpty() ? QVariant(*value) : QVariant();
    };
    add("value-min", port.value(PortAttributeMinimumValueKey));
    add("value-max", port.value(PortAttributeMaximumValueKey));
    if (!menu.isEmpty()) add("value-list", menu);
    if (const QVariant step = attributes.value(HYCompositionParameterPrefixStepSizeProperty + key); isNumber(step))
        add("value-step", step);
    add("value-unit", text(HYCompositionParameterPrefixUnitLabelProperty));
    add("description", text(HYCompositionParameterPrefixInputLabelProperty));
    if (defaultValue.isValid() && writeJson(defaultValue)) add("default-value", defaultValue);
    return entry;
}

} // namespace vela
