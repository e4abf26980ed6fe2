#pragma once

#include "app/core/rendering/templates/HYCompositionTemplate.h"

namespace vela {

// The template of a filter: a composition that changes a source's picture.
class HYFilterTemplate : public HYCompositionTemplate {
public:
    Property<bool> fromSystem{this, "fromSystem"}; // comes with the application's own set of image filters

    // False for compositions that are no image filters, too.
    bool updateTemplateWithCompositionURL(const QUrl& url) override;

protected:
    QString templateCompositionIdentifierKey() const override;
    QString templateVersionKey() const override;
};

} // namespace vela
