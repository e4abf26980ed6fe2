#pragma once

#include "rendering/templates/HYProtocolCompositionTemplate.h"

namespace vela {

// A kind of layer that can be added to a show. Lists also have some without a composition: headings, packages that
// are not installed yet, and the two actions at their end.
class HYLayerTemplate : public HYProtocolCompositionTemplate {
public:
    static Ref<HYLayerTemplate> getMoreLayersLayerTemplate();
    static Ref<HYLayerTemplate> importLayersFromDiskLayerTemplate();

    bool updateTemplateWithCompositionURL(const QUrl& url) override;
    // Whether it is a favourite, and then its name.
    void updateStates();
    // Under its category's heading a template goes without that prefix; a favourite has its whole name.
    void updateName();
};

} // namespace vela
