#include "app/core/layers/CuedSources.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/base/AwaitedSource.h"
#include "platform/threads/ThreadChecks.h"

#include <unistd.h>

namespace vela {

// Films in full HD: each costs an open file, its decoder and a few pictures, some 65 MB.
static const int mostCued = qint64(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) < (15LL << 30) ? 3 : 8;
constexpr Seconds calmBeforeCueing(0.3); // a cut and its consequences come first

// How many films in full HD need as much memory.
static int costOf(const HYSource& source) {
    constexpr int pixelsOfOne = 1920 * 1200;
    const QSize size = source.expectedVideoFrameSize();
    return std::max(1, (size.width() * size.height() + pixelsOfOne - 1) / pixelsOfOne);
}

static void cue(Object& source, bool isCued) {
    dynamic_cast<FirstPictureOnDemand&>(source).setIsCued(isCued);
}

CuedSources::~CuedSources() {
    for (const auto& source : cued_) cue(*source, false);
}

void CuedSources::follow() {
    if (isDue_.exchange(true)) return;
    Queue::main().after(calmBeforeCueing, [weak = weakOf(&stack_)] {
        if (const auto stack = weak.lock()) stack->cuedSources.update();
    });
}

CuedSources::Sources CuedSources::choose() const {
    QList<Ref<HYVideoLayerSetting>> likely;
    if (const auto previewed = std::dynamic_pointer_cast<HYVideoLayerSetting>(stack_.selectedSetting()))
        likely.append(previewed);
    for (const auto& layer : stack_.layers()) {
        if (!layer->liveSetting()) continue;
        // From the one after that on air: a layer may have a film for each hour of a night.
        const auto variants = layer->settings();
        const qsizetype next = variants.indexOf(layer->liveSetting()) + 1;
        likely += variants.sliced(next) + variants.first(next);
    }
    const auto show = stack_.show();
    if (show && show->layerSetManager)
        for (const auto& set : show->layerSetManager->layerSets())
            for (const auto& member : set->members())
                if (const auto variant = member->liveVariant()) likely.append(variant);
    for (const auto& layer : stack_.layers())
        if (!layer->liveSetting()) likely += layer->settings();

    Sources chosen;
    // What is on air needs no room of the others. It is chosen to be ready again when it has gone off.
    int room = mostCued, roomOfShown = mostCued;
    for (const auto& setting : std::as_const(likely))
        for (const auto& bound : setting->allSources()) {
            const auto* onDemand = dynamic_cast<const FirstPictureOnDemand*>(bound.get());
            const auto source = std::dynamic_pointer_cast<HYSource>(bound);
            if (!onDemand || !onDemand->canBeCued() || !source || chosen.contains(source)) continue;
            int& left = source->renderingTarget() == HYRenderingTargetProgram ? roomOfShown : room;
            if (const int cost = costOf(*source); cost <= left) {
                chosen.append(source);
                left -= cost;
            }
        }
    return chosen;
}

void CuedSources::update() {
    requireMainThread();
    isDue_ = false;
    const Sources before = std::exchange(cued_, choose());
    for (const auto& source : before)
        if (!cued_.contains(source)) cue(*source, false);
    for (const auto& source : std::as_const(cued_))
        if (!before.contains(source)) cue(*source, true);
}

} // namespace vela
