#include "app/core/rendering/compositions/HYRendererSyncGroup.h"

#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/templates/CompositionReach.h"

#include <QScopedValueRollback>

namespace vela {

void HYRendererSyncGroup::addRenderer(const Ref<HYProtocolRenderer>& renderer) {
    if (std::ranges::find(members_, renderer, &Member::renderer) != members_.end()) return;
    Member member{renderer};
    for (const QString& key : renderer->inputKeys())
        if (!shouldSyncForInputKey || shouldSyncForInputKey(key, *renderer))
            member.observers.push_back(watch(*renderer, key));
    members_.push_back(std::move(member));
}

void HYRendererSyncGroup::removeRenderer(const Ref<HYProtocolRenderer>& renderer) {
    std::erase_if(members_, [&](const Member& member) { return member.renderer == renderer; });
}

Token HYRendererSyncGroup::watch(HYProtocolRenderer& renderer, const QString& key) {
    if (renderer.ports().role(key) == InputRole::Source) { // its value is a picture, which changes with each frame
        const auto bound = std::make_shared<Weak<RenderedSource>>(renderer.sourceForInputKey(key));
        return renderer.observe(this, "sources", New, [this, &renderer, key, bound](const Change&) {
            const auto source = renderer.sourceForInputKey(key);
            if (std::exchange(*bound, source).lock() == source) return;
            if (propagate(renderer, [&](HYProtocolRenderer& to) { to.setInput(renderer.input(key), key); }) && didSync)
                didSync(key);
        });
    }
    if (renderer.ports().role(key) == InputRole::Signal)
        return renderer.observe(this, "patchProxyUI." + key, New, [this, &renderer, key](const Change& change) {
            if (!change.newValue.toBool()) return; // the end of a pulse is no second one
            propagate(renderer, [&](HYProtocolRenderer& to) { to.scheduleSignalForInputKey(key); });
        });
    const auto last = std::make_shared<QVariant>(renderer.valueForInputKey(key)); // a new instance announces them all
    return renderer.observe(this, "patchProxyUI." + key, New, [this, &renderer, key, last](const Change&) {
        const QVariant value = renderer.valueForInputKey(key);
        if (std::exchange(*last, value) == value) return;
        if (!propagate(renderer, [&](HYProtocolRenderer& to) { to.setInput(renderer.input(key), key); })) return;
        for (const Reach& picture : picturesNamedIn(renderer.compositionTemplate(), {{key, value}}))
            picture.wasEntered();
        if (didSync) didSync(key);
    });
}

bool HYRendererSyncGroup::propagate(const HYProtocolRenderer& from,
                                    const std::function<void(HYProtocolRenderer&)>& change) {
    if (isPropagating_) return false;
    QScopedValueRollback propagating(isPropagating_, true);
    for (const Member& member : members_)
        if (member.renderer.get() != &from) change(*member.renderer);
    return true;
}

} // namespace vela
