#include "OffAirQuestion.h"

#include "app/core/layers/HYVideoLayer.h"
#include "platform/ui/Alert.h"

namespace vela {

namespace {

// Empty when it is not on air.
QString nameOnAir(const Ref<Object>& object) {
    if (const auto layer = std::dynamic_pointer_cast<HYVideoLayer>(object))
        return isOnAir(layer->liveState()) ? layer->name() : QString();
    const auto variant = std::dynamic_pointer_cast<HYVideoLayerSetting>(object);
    const auto layer = variant ? variant->layer() : nullptr;
    return layer && layer->liveSetting() == variant ? layer->name() + " – " + variant->name() : QString();
}

} // namespace

bool mayDelete(const QList<Ref<Object>>& objects) {
    QStringList names;
    for (const auto& object : objects)
        if (const QString name = nameOnAir(object); !name.isEmpty()) names.append('"' + name + '"');
    if (names.isEmpty()) return true;
    Alert alert(names.join(", ") + (names.size() > 1 ? " are on air." : " is on air."),
                "Deleting takes it off the air at once.", {"Cancel", "Delete"});
    return alert.runModal() == Alert::SecondButton;
}

} // namespace vela
