#include "app/core/sources/base/SourceSuppliers.h"

#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/base/SourceFilters.h"
#include "platform/threads/Guard.h"

#include <QScopedValueRollback>

namespace vela {

namespace {

// The switch that this thread is making on behalf of a customer. It goes through the kind's own override, which may
// take locks before the source's, so it is counted only where it arrives.
struct SupplierSwitch {
    const RenderedSource* supplier = nullptr;
    HYRenderingTarget target = HYRenderingTargetNone;
    int change = 0;
};
thread_local SupplierSwitch switchUnderWay;

} // namespace

HYRenderingTarget SourceSuppliers::foremostTarget(const Activations& activations) {
    for (const auto target :
         {HYRenderingTargetProgram, HYRenderingTargetPreview, HYRenderingTargetEmbedded, HYRenderingTargetCropPreview})
        if (activations[target] > 0) return target;
    return HYRenderingTargetNone;
}

QList<Ref<RenderedSource>> SourceSuppliers::of(const HYSource& source) {
    std::lock_guard lock(source.suppliers_->heldMutex_);
    return source.suppliers_->held_;
}

SourceSuppliers::~SourceSuppliers() {
    hold({}, HYRenderingTargetNone);
}

QList<Ref<HYProtocolRenderer>> SourceSuppliers::renderers() const {
    QList<Ref<HYProtocolRenderer>> all;
    for (const auto& filter : source_.filterChain().chain()) all.append(filter);
    if (const auto composition = source_.composition()) all.append(composition);
    return all;
}

void SourceSuppliers::renderersDidChange() {
    std::vector<Token> observations;
    for (const auto& renderer : renderers())
        observations.push_back(renderer->observe(&source_, "sources", [this](const Change&) { inputsDidChange(); }));
    observations_.swap(observations);
    inputsDidChange();
}

void SourceSuppliers::inputsDidChange() {
    follow();
    for (const auto& customer : customers_.all()) customer->suppliers_->follow();
}

bool SourceSuppliers::activationsDidChange(Activations activations) {
    if (switchUnderWay.supplier == &source_) {
        const SupplierSwitch arrived = std::exchange(switchUnderWay, {});
        heldAsSupplier_[arrived.target] += arrived.change;
    }
    std::ranges::transform(activations, heldAsSupplier_, activations.begin(), std::minus());
    const HYRenderingTarget target = foremostTarget(activations);
    return shownTarget_.exchange(target) != target;
}

void SourceSuppliers::follow() {
    if (requests_++ > 0) return;
    for (int served = 1; served > 0; served = requests_ -= served) {
        const HYRenderingTarget target = source_.isCleanedUp() ? HYRenderingTargetNone : shownTarget_.load();
        runGuarded([&] { hold(target == HYRenderingTargetNone ? Sources() : findSuppliers(), target); },
                   QStringLiteral("source suppliers"));
    }
}

SourceSuppliers::Sources SourceSuppliers::findSuppliers() {
    Sources found;
    for (auto unread = renderers(); !unread.isEmpty();) {
        const auto renderer = unread.takeFirst();
        const auto bound = renderer->allSources();
        for (const auto& [key, supplier] : bound.asKeyValueRange()) {
            if (supplier.get() == &source_ || found.contains(supplier)) continue;
            if (!renderer->shouldActivateSourceForInputKey(key)) continue;
            found.append(supplier);
            const auto source = std::dynamic_pointer_cast<HYSource>(supplier);
            if (!source || source->isCleanedUp()) continue;
            source->suppliers_->customers_.add(refOf(&source_)); // first, so that no change of its inputs is missed
            unread += source->suppliers_->renderers();
        }
    }
    return found;
}

// What is still needed does not stop in between.
void SourceSuppliers::hold(const Sources& wanted, HYRenderingTarget target) {
    Sources before = wanted;
    {
        std::lock_guard lock(heldMutex_);
        held_.swap(before);
    }
    const HYRenderingTarget targetBefore = std::exchange(heldTarget_, target);
    const bool moves = target != targetBefore;
    for (const auto& supplier : wanted)
        if (moves || !before.contains(supplier)) switchSupplier(*supplier, target, +1);
    for (const auto& supplier : std::as_const(before)) {
        const bool leaves = !wanted.contains(supplier);
        if (moves || leaves) switchSupplier(*supplier, targetBefore, -1);
        if (const auto source = std::dynamic_pointer_cast<HYSource>(supplier); source && leaves)
            source->suppliers_->customers_.remove(&source_);
    }
}

void SourceSuppliers::switchSupplier(RenderedSource& supplier, HYRenderingTarget target, int change) {
    const QScopedValueRollback underWay(switchUnderWay, SupplierSwitch{&supplier, target, change});
    change > 0 ? supplier.activateForRenderingTarget(target) : supplier.deactivateForRenderingTarget(target);
}

} // namespace vela
