#include "DeleteWithQuestion.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/window/layerstack/ViewCommands.h"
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

void deleteWithQuestion(const QList<Ref<Object>>& objects, const Block& deleteThem) {
    QStringList names;
    for (const auto& object : objects)
        if (const QString name = nameOnAir(object); !name.isEmpty()) names.append('"' + name + '"');
    if (names.isEmpty()) return deleteThem();
    Alert alert(names.join(", ") + (names.size() > 1 ? " are on air." : " is on air."),
                "Deleting takes it off the air at once.", {"Cancel", "Delete"});
    alert.show([deleteThem](int answer) {
        if (answer == Alert::SecondButton) deleteThem();
    });
}

template <typename T> QList<int> indexesIn(const QList<Ref<T>>& list, const QList<Ref<Object>>& objects) {
    QList<int> indexes;
    for (int i = 0; i < list.size(); ++i)
        if (objects.contains(list[i])) indexes.append(i);
    return indexes;
}

} // namespace

void deleteWithQuestion(LayerStack& stack, const QList<Ref<Object>>& layers) {
    deleteWithQuestion(layers, whileAlive(&stack, [layers](LayerStack& from) {
                           from.removeLayers(indexesIn(from.layers(), layers));
                       }));
}

void deleteWithQuestion(HYVideoLayer& layer, const QList<Ref<Object>>& variants) {
    deleteWithQuestion(variants, whileAlive(&layer, [variants](HYVideoLayer& of) {
                           of.removeSettings(indexesIn(of.settings(), variants));
                       }));
}

} // namespace vela
