#pragma once

#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"

namespace vela {

class HYCompositionRepository;

// A kind of layer that can be added to a show. Lists also have some without a composition: headings, packages that
// are not installed yet, and the two actions at their end.
class HYLayerTemplate : public HYProtocolCompositionTemplate {
public:
    // The repository knows the order of the categories.
    explicit HYLayerTemplate(const Weak<const HYCompositionRepository>& repository = {}) : repository_(repository) {}
    static Ref<HYLayerTemplate> getMoreLayersLayerTemplate();
    static Ref<HYLayerTemplate> importLayersFromDiskLayerTemplate();

    QIcon icon() const override;
    bool updateTemplateWithCompositionURL(const QUrl& url) override;
    // The place of its category, whether it is a favourite, and then its name.
    void updateStates();
    // Under its category's heading a template goes without that prefix; a favourite has its whole name.
    void updateName();

private:
    const Weak<const HYCompositionRepository> repository_;
};

} // namespace vela
