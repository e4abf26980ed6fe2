#pragma once

#include "object/Object.h"

namespace vela {

enum HYRenderingTarget : unsigned;

// What the renderers of compositions know of a source that gives one of their inputs its picture or sound. Sources are
// Objects that also derive from this. From any thread.
class RenderedSource {
public:
    virtual ~RenderedSource() = default;
    virtual QString identifier() const = 0;
    // In pairs, for each target.
    virtual void activateForRenderingTarget(HYRenderingTarget target) = 0;
    virtual void deactivateForRenderingTarget(HYRenderingTarget target) = 0;
};

// Who made a source, a renderer or a document; automatic choices are made for the last two only.
enum class HYSourceOfCreation : quint64 { Restored = 0, User = 1, DocumentTemplate = 2 };

class HYSourceOfCreationProtocol {
public:
    virtual ~HYSourceOfCreationProtocol() = default;
    virtual HYSourceOfCreation creator() const = 0;
    virtual void setCreator(HYSourceOfCreation creator) = 0;
};

} // namespace vela
