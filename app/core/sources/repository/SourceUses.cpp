#include "app/core/sources/repository/SourceUses.h"

#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/compositions/InputLabels.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/LeavingSources.h"
#include "app/core/sources/repository/SourceComposition.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"

namespace vela {

namespace {

struct Input {
    SourceComposition owner;
    QString key;
};

void assign(HYSourceRepository& repository, const Input& input, const Ref<HYSource>& source) {
    const auto renderer = input.owner.in(repository);
    if (!renderer) return;
    if (const auto before = std::dynamic_pointer_cast<HYSource>(renderer->sourceForInputKey(input.key)))
        repository.undo.registerUndo(
            *before, [input](HYSourceRepository& owner, const Ref<HYSource>& found) { assign(owner, input, found); });
    renderer->setSource(source, input.key);
}

std::function<void()> detaching(HYSourceRepository& repository, const Input& input) {
    return [weak = weakOf(&repository), input] {
        if (const auto owner = weak.lock()) assign(*owner, input, HYNoneVideoSource::sharedNoneSource());
    };
}

QList<HYSourceUse> usesBySource(HYSourceRepository& repository, const HYSource& owner, const HYSource& used) {
    QList<HYSourceUse> uses;
    for (const auto& filter : owner.filters()) {
        const auto& filterTemplate = filter->compositionTemplate();
        for (const QString& key : filter->inputKeysUsingSource(&used))
            uses.append(
                {{owner.name(), filterTemplate ? filterTemplate->name() : QString(), labelStringForInputKey(key, {})},
                 imageNamed("FxButton"),
                 detaching(repository, {{owner.identifier(), filter->identifier()}, key})});
    }
    if (const auto composition = owner.composition())
        for (const QString& key : composition->inputKeysUsingSource(&used))
            uses.append(
                {{owner.name(), groupNameFromInputKey(key), labelStringForInputKey(key, composition->attributes())},
                 owner.layerSettingIcon(),
                 detaching(repository, {{owner.identifier(), {}}, key})});
    return uses;
}

} // namespace

QString HYSourceUse::title() const {
    if (segments.size() < 2) return segments.value(0);
    return QStringLiteral("%1 (%2)").arg(segments.first(), segments.mid(1).join(QStringLiteral(" → ")));
}

void SourceUses::addHolder(const Ref<HYHasSourceUses>& holder, Holder kind) {
    (kind == Holder::Layers ? layers_ : outputs_).add(holder);
}

QList<HYSourceUse> SourceUses::uses(const Ref<HYSource>& source) const {
    QList<HYSourceUse> found;
    for (const auto& holder : layers_.all()) found += holder->uses(source);
    for (const auto& other : repository_.sources())
        if (other != source) found += usesBySource(repository_, *other, *source);
    for (const auto& holder : outputs_.all()) found += holder->uses(source);
    return found;
}

bool SourceUses::tryRemove(const QList<Ref<HYSource>>& sources, const Confirmation& confirm) {
    if (!isMainThread()) return false;
    QList<UsedSource> used;
    for (const auto& source : sources)
        if (auto found = uses(source); !found.isEmpty()) used.append({source, std::move(found)});
    if (!used.isEmpty() && !confirm(used)) return false;

    repository_.groups.beginUpdates();
    // Found anew: remote control and layer sets go on while the user thinks.
    for (const auto& source : sources)
        for (const HYSourceUse& use : uses(source)) use.unuse();
    if (const auto show = repository_.document()) fadeOutSources(*show, sources);
    for (const auto& source : sources) repository_.removeSource(source);
    repository_.groups.endUpdates();
    return true;
}

} // namespace vela
