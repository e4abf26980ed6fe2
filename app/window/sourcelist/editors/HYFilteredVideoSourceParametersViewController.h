#pragma once

#include "app/core/engines/HYFilterRenderingEngine.h"
#include "app/window/sourcelist/editors/SourceParametersViewController.h"

namespace vela {

class HYFilter;
class HYSource;

// Edits one filter of a source. The preview shows the source up to that filter, in the size that it asks for.
class HYFilteredVideoSourceParametersViewController : public SourceParametersViewController,
                                                      public HYFilterRenderingEngineDelegate {
public:
    HYFilteredVideoSourceParametersViewController(const Ref<HYSource>& source, const Ref<HYFilter>& filter);
    void renderingEngineAsksForResizing(HYFilterRenderingEngine& engine, QSize size) override;

protected:
    void setup() override;
    Ref<HYProtocolRenderer> makeCopy(const HYProtocolRenderer& live) const override;
    bool isEdited(const QString& inputKey) const override;

private:
    const Ref<HYSource> source_;
    const Ref<HYFilter> filter_;
};

} // namespace vela
