#include "app/window/editors/TriggerConflicts.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/rendering/compositions/InputLabels.h"

namespace vela {

namespace {

QString reasonOfLayer(const HYTriggerEvent& used, qint64 wanted) {
    const QString text = used.eventType() == wanted
                             ? "The layer containing this setting already uses \"%1\" as trigger. One trigger can be "
                               "used either by the layer or by one of it's settings, but not by both."
                             : "The layer containing this setting already uses \"%1\". Either the layer or one of it's "
                               "settings can use the same kind of trigger, but not both.";
    return text.arg(used.stringValue());
}

QString reasonOfVariant(const QString& name, const HYTriggerEvent& used, qint64 wanted, bool isForLayer) {
    static const char* const texts[2][2] = {{"The setting named \"%1\" already uses \"%2\" as trigger. Only one "
                                             "setting of a layer can use the same kind of trigger.",
                                             "The setting named \"%1\" already uses \"%2\" as trigger. Only one "
                                             "setting of a layer can be triggered at one time."},
                                            {"The setting \"%1\" already uses \"%2\" The same kind of trigger can only "
                                             "used by either the layer or one of it's settings, but not by both.",
                                             "The setting \"%1\" already uses \"%2\" as trigger."}};
    return QString(texts[isForLayer][used.eventType() == wanted]).arg(name, used.stringValue());
}

} // namespace

QString reasonAgainstTriggerEvent(qint64 type, const HYVideoLayer& layer, const HYVideoLayerSetting* variant) {
    if (type == HYTriggerEventTypeNone) return {};
    const auto rival = [type](qint64 other) {
        const auto event = HYTriggerEvent::triggerEventForTriggerEventType(other);
        return event && event->inSameTriggerEventGroupWithEventType(type) ? event : std::nullopt;
    };
    if (const auto used = rival(layer.triggerEvent()); used && variant) return reasonOfLayer(*used, type);
    for (const auto& other : layer.settings())
        if (const auto used = rival(other->triggerEvent()); used && other.get() != variant)
            return reasonOfVariant(other->name(), *used, type, !variant);
    return {};
}

QString reasonAgainstHotKey(const NMHotkey& hotkey, const HYVideoLayer& layer, const HYVideoLayerSetting* variant) {
    if (hotkey.isEmpty()) return {};
    const QString consequence = variant ? "therefore it can't be used as trigger for this setting"
                                        : "therefore it can't be used as layer trigger";
    if (variant && layer.trigger() == hotkey)
        return "it's already being used as trigger by the layer and " + consequence;
    for (const auto& other : layer.settings())
        if (other.get() != variant && other->triggerHotKey() == hotkey)
            return QStringLiteral("it's already being used by %1 layer setting and %2")
                .arg(variant ? "another" : "a", consequence);
    if (const QString input = layer.inputTriggers().key(hotkey); !input.isEmpty())
        return QStringLiteral("it's already being used by the layer as shortcut for %1, %2")
            .arg(labelStringForInputKey(input, layer.attributes()), consequence);
    return {};
}

} // namespace vela
