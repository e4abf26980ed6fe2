#include "app/core/rendering/templates/HYFilterTemplate.h"

#include "app/core/rendering/compositions/PortProtocol.h"

namespace vela {

QString HYFilterTemplate::templateCompositionIdentifierKey() const {
    return HYProtocolPropertyFilterIdentifier;
}

QString HYFilterTemplate::templateVersionKey() const {
    return HYProtocolPropertyFilterVersion;
}

bool HYFilterTemplate::updateTemplateWithCompositionURL(const QUrl& url) {
    return HYCompositionTemplate::updateTemplateWithCompositionURL(url) &&
           rootValueForKey(QStringLiteral("protocols")).toList().contains(CompositionProtocolImageFilter);
}

} // namespace vela
