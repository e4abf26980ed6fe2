#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYDocument;
class HYProtocolRenderer;

// The ports of a variant, a filter or a composition source, as remote control reads and writes them. Passwords and
// account data are never shown. Main thread.

// "input-values", "output-values" and "input-descriptions".
QVariantMap apiAttributesOfRenderer(const HYProtocolRenderer& renderer, const HYDocument& document);
QVariantMap apiRepresentationOfOutputValues(const HYProtocolRenderer& renderer);

// Of what a client has sent as "input-values", those that fit their inputs. Fails when they name a source that the show
// doesn't have: nobody has asked for an empty input.
Result<QVariantMap> usableInputValues(const HYProtocolRenderer& renderer, const QVariant& sent,
                                      const Ref<HYDocument>& document);

// The key paths below the renderer that lead to its "input-values", and to what it hides of them.
QStringList inputValueKeyPaths(const HYProtocolRenderer& renderer);

} // namespace vela
