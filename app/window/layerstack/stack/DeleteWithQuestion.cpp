#include "DeleteWithQuestion.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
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

bool mayDelete(const QList<Ref<Object>>& objects) {
    QStringList names;
    for (const auto& object : objects)
        if (const QString name = nameOnAir(object); !name.isEmpty()) names.append('"' + name + '"');
    if (names.isEmpty()) return true;
    Alert alert(names.join(", ") + (names.size() > 1 ? " are on air." : " is on air."),
                "Deleting takes it off the air at once.", {"Cancel", "Delete"});
    return alert.runModal() == Alert::SecondButton;
}

template <typename T> QList<int> indexesIn(const QList<Ref<T>>& list, const QList<Ref<Object>>& objects) {
    QList<int> indexes;
    for (int i = 0; i < list.size(); ++i)
        if (objects.contains(list[i])) indexes.append(i);
    return indexes;
}

} // namespace

void deleteWithQuestion(LayerStack& stack, const QList<Ref<Object>>& layers) {
    if (mayDelete(layers)) stack.removeLayers(indexesIn(stack.layers(), layers));
}

void deleteWithQuestion(HYVideoLayer& layer, const QList<Ref<Object>>& variants) {
    if (mayDelete(variants)) layer.removeSettings(indexesIn(layer.settings(), variants));
}

} // namespace vela
