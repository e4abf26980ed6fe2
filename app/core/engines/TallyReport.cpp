#include "app/core/engines/TallyReport.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/base/AwaitedSource.h"
#include "app/core/sources/base/SourceSuppliers.h"
#include "platform/data/Values.h"

namespace vela {

void TallyReport::setSourcesInUse(const QList<Ref<RenderedSource>>& sources) {
    if (!inUseBefore_) inUseBefore_ = std::move(inUse_);
    inUse_.clear();
    for (const auto& source : sources) inUse_.emplace(source, Use{HYTallyStateInUse});
}

// The audience sees a camera also within another source, which a composition or a filter draws with it.
TallyReport::Use& TallyReport::addShown(const Ref<RenderedSource>& source, HYTallyState state) {
    const auto add = [&](const Ref<RenderedSource>& seen) -> Use& {
        Use& use = shown_[seen];
        use.state = std::max(use.state, state);
        return use;
    };
    const auto* whole = dynamic_cast<const HYSource*>(source.get());
    const auto suppliers = whole ? SourceSuppliers::of(*whole) : QList<Ref<RenderedSource>>();
    for (const auto& supplier : suppliers)
        if (supplier->isVideoSource()) add(supplier);
    return add(source);
}

void TallyReport::addSourcesOf(const HYVideoLayerSetting& setting, const HYVideoLayer& layer, HYTallyState state) {
    // The preview draws the variant. What the layer last said is of the program, and may be long past.
    const HYRenderer& drawn = state == HYTallyStatePreview ? static_cast<const HYRenderer&>(setting) : layer;
    const auto sources = setting.allSources();
    for (auto bound = sources.begin(); bound != sources.end(); ++bound) {
        const QString& key = bound.key();
        const bool isUnheard =
            key.endsWith(HYProtocolSuffixTypeAudio) && key != layer.inputKeyForVideoSourceProvidingAudio();
        HYTallyState wanted = isUnheard ? HYTallyStateInUse : state;
        const auto named =
            integerValue(drawn.valueForOutputKey(HYProtocolOutputPrefix + key + HYProtocolSuffixTallyState));
        if (named) wanted = HYTallyState(std::max<qint64>(*named, 0));
        Use& use = addShown(*bound, wanted);
        // A composition may name that state in the preview, too.
        if (state == HYTallyStateProgram && wanted == HYTallyStateProgram) ++use.placesOnAir;
    }
    if (state != HYTallyStateProgram) return;
    for (const auto& leaving : layer.leavingSources()) addShown(leaving, state); // in no place anew
}

void TallyReport::publish() {
    if (inUseBefore_) tellDifferences(*inUseBefore_, inUse_);
    inUseBefore_.reset();
    tellDifferences(shownBefore_, shown_);
    shownBefore_ = std::exchange(shown_, {});
}

void TallyReport::tellDifferences(const States& before, const States& now) const {
    for (const auto& [source, use] : now) {
        const auto known = before.find(source);
        const Use earlier = known == before.end() ? Use() : known->second;
        if (use.state != earlier.state) tell(source);
        if (use.placesOnAir > earlier.placesOnAir)
            if (const auto taken = std::dynamic_pointer_cast<FirstPictureOnDemand>(source.lock())) taken->wasTaken();
    }
    for (const auto& [source, use] : before)
        if (!now.contains(source)) tell(source);
}

void TallyReport::tell(const Weak<RenderedSource>& weak) const {
    HYTallyState state = HYTallyStateOff;
    for (const States* states : {&inUse_, &shown_})
        if (const auto found = states->find(weak); found != states->end()) state = std::max(state, found->second.state);
    if (const auto source = weak.lock()) source->updateTallyState(state, &holder_);
}

} // namespace vela
