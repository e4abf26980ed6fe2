#pragma once

#include "object/Value.h"

namespace vela {

class RenderedSource;

// What renderers ask of the document that they belong to.
class SourceDocument {
public:
    virtual ~SourceDocument() = default;
    virtual int uniqueIdentifier() const = 0;
    // Null for an unknown one.
    virtual Ref<RenderedSource> renderedSource(const QString& identifier) const = 0;
};

} // namespace vela
