#include "app/window/sourcelist/editors/HYCompositionVideoSourceParametersViewController.h"

#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/core/sources/kinds/HYCompositionVideoSource.h"
#include "platform/data/Values.h"

namespace vela {

HYCompositionVideoSourceParametersViewController::HYCompositionVideoSourceParametersViewController(
    const Ref<HYCompositionVideoSource>& source)
    : SourceParametersViewController(source->show(), source, source->composition(), source->bestRenderSize()),
      source_(source) {}

Ref<HYProtocolRenderer>
HYCompositionVideoSourceParametersViewController::makeCopy(const HYProtocolRenderer& live) const {
    const auto copy = make<HYProtocolRenderer>(live.compositionTemplate());
    copy->syncValuesFromRenderer(live);
    if (const auto document = source_->show()) copy->setCreator(document->creator());
    return copy;
}

QString HYCompositionVideoSourceParametersViewController::headline() const {
    const QString name = SourceParametersViewController::headline();
    const QVariant version = privateCopy()->attributes().value(HYProtocolPropertyLayerVersion);
    return isNumber(version) ? name + QString::asprintf(" (v%g)", version.toDouble()) : name;
}

// The composition may look different now, and call itself otherwise.
void HYCompositionVideoSourceParametersViewController::viewDidDisappear() {
    SourceParametersViewController::viewDidDisappear();
    if (source_->isCleanedUp()) return;
    const SourceUndoDisabled undoDisabled(*source_);
    source_->updateQuicklookInformation();
    source_->willChangeValueForKey("name");
    source_->didChangeValueForKey("name");
}

} // namespace vela
