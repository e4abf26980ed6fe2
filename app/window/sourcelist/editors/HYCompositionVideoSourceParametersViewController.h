#pragma once

#include "app/window/sourcelist/editors/SourceParametersViewController.h"

namespace vela {

class HYCompositionVideoSource;

// Edits the inputs of a source's composition, which must be there.
class HYCompositionVideoSourceParametersViewController : public SourceParametersViewController {
public:
    explicit HYCompositionVideoSourceParametersViewController(const Ref<HYCompositionVideoSource>& source);

protected:
    Ref<HYProtocolRenderer> makeCopy(const HYProtocolRenderer& live) const override;
    QString headline() const override;
    void viewDidDisappear() override;

private:
    const Ref<HYCompositionVideoSource> source_;
};

} // namespace vela
