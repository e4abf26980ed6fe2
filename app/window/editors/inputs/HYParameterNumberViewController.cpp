#include "app/window/editors/inputs/HYParameterNumberViewController.h"

#include "app/base/uikit/controls/fields/HYClickableTextField.h"
#include "app/base/uikit/controls/fields/LXJogWheel.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/base/uikit/controls/values/Transformers.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/show/Show.h"
#include "platform/composition/Port.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

#include <QHBoxLayout>
#include <cmath>

namespace vela {

HYTextFieldWithContextMenu* makeNumberField(const QString& pattern, const QString& unit) {
    const auto formatter = std::make_shared<NumberFormatter>(pattern, unit);
    auto* field = new HYTextFieldWithContextMenu;
    field->setFormatter(formatter);
    field->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    field->setFixedWidth(FormRow::numberWidth);
    QObject::connect(field, &TextField::refused, field, [field, formatter](const QString& reason) {
        if (reason.isEmpty() || formatter->valueForString(field->text())) return;
        velaLog(LogRendering, 2,
                QStringLiteral("HYCompositionParameterView: control of class %1 representing input key %2 failed to "
                               "format string @\"%3\"")
                    .arg("HYTextFieldWithContextMenu", field->objectName(), field->text()));
    });
    return field;
}

std::optional<double> HYParameterNumberViewController::ownStep() const {
    const double step = attributeWithPrefix(HYCompositionParameterPrefixStepSizeProperty).toDouble();
    return step > 0 && std::isfinite(step) ? std::optional(step) : std::nullopt;
}

HYParameterNumberViewController::Scale HYParameterNumberViewController::scale() const {
    Scale scale;
    const auto unit = stringValue(attributeWithPrefix(HYCompositionParameterPrefixUnitLabelProperty));
    const bool isDuration = !unit && (key().endsWith(HYProtocolSuffixTypeTransitionDuration) ||
                                      key().endsWith(HYProtocolSuffixTypeDuration));
    scale.unit = isDuration ? QStringLiteral("s") : unit.value_or(QString());
    if (const auto& origin = renderer()->compositionTemplate())
        scale.doubleClickValue = doubleValue(origin->defaultValueForInputKey(key())).value_or(0);

    const auto minimum = doubleValue(portAttribute(PortAttributeMinimumValueKey));
    const auto maximum = doubleValue(portAttribute(PortAttributeMaximumValueKey));
    const double range = minimum && maximum ? *maximum - *minimum : 0;
    if (const auto step = ownStep())
        scale.step = *step;
    else if (renderer()->portType(key()) == PortTypeIndex)
        scale.step = 1;
    else if (isDuration)
        scale.step = 0.1;
    else if (!unit && range > 0 && std::isfinite(range)) // a tenth of the largest power of ten within an eighth of it
        scale.step = std::pow(10, std::floor(std::log10(range / 8)) - 1);
    return scale;
}

HYParameterNumberViewController::Scale HYParameterNembaCoordsViewController::scale() const {
    const auto show = input().document.lock();
    const auto pixels = HYOffsetAndScalingValueTransformer::transformerForSize(
        show ? show->videoSize() : QSize(2, 2), key().endsWith(HYProtocolSuffixTypeNembaY));
    return {.pattern = "0",
            .unit = "px",
            .transformer = pixels,
            .step = ownStep().value_or(pixels.reverse(1).toDouble()),
            .doubleClickValue = renderer()->valueForInputKey(key()).toDouble(),
            .noMinimum = "∞",
            .noMaximum = "∞"};
}

QWidget* HYParameterNumberViewController::loadView() {
    const Scale scale = this->scale();
    FormRow* row = makeRow();
    auto* field = makeNumberField(scale.pattern, scale.unit);
    if (!scale.transformer) addRemoteControlMenu(field); // remote control counts no pixels

    auto* turning = new QWidget;
    auto* line = new QHBoxLayout(turning);
    line->setContentsMargins(0, 0, 0, 0);
    line->setSpacing(5);
    const auto addLimit = [&](const QString& attribute, const QString& none, Qt::Alignment alignment, double& limit) {
        const auto value = doubleValue(portAttribute(attribute));
        limit = value.value_or(limit);
        const QVariant shown = scale.transformer && value ? scale.transformer->transform(limit) : limit;
        auto* text =
            new Label(value ? NumberFormatter("0.##").stringForValue(shown) : none, Font::Note, Tone::Secondary);
        text->setAlignment(alignment | Qt::AlignVCenter);
        text->setFixedWidth(std::max(26, text->sizeHint().width()));
        line->addWidget(text);
    };
    auto* wheel = new LXJogWheel;
    wheel->setAccessibleName(label());
    wheel->setFullRotationScale(scale.step * 360);
    wheel->doubleClickValue = scale.doubleClickValue;
    addLimit(PortAttributeMinimumValueKey, scale.noMinimum, Qt::AlignRight, wheel->minValue);
    line->addWidget(wheel);
    addLimit(PortAttributeMaximumValueKey, scale.noMaximum, Qt::AlignLeft, wheel->maxValue);

    row->add(field).add(turning);
    bindField(field, {.transformer = scale.transformer, .continuous = false});
    bind(wheel, "value");
    wheel->takeArrowKeysOf(field);
    return row;
}

} // namespace vela
