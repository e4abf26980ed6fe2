#pragma once

#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"

namespace vela {

// A composition that the user can add as a source. Its preview is a shape in the colour of icons.
class HYAnimationTemplate : public HYProtocolCompositionTemplate {
public:
    bool updateTemplateWithCompositionURL(const QUrl& url) override;
};

} // namespace vela
