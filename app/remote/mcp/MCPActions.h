#pragma once

#include "platform/object/Result.h"

#include <QVariant>

// How an agent changes a show. Each takes the arguments of its tool, of which the required ones are there, and answers
// "ok" and a "message" that tells what was done; an error's text is for the agent too. Main thread.
namespace vela::mcp {

using Arguments = QVariantMap;
using Outcome = Result<QVariantMap>;

Outcome setDocumentLive(const Arguments& arguments);
Outcome setOutputDestinationLive(const Arguments& arguments);
Outcome recallLayerSet(const Arguments& arguments);

// Adds the new layer's entry to its answer.
Outcome createLayer(const Arguments& arguments);
Outcome deleteLayer(const Arguments& arguments);
Outcome setLayerLive(const Arguments& arguments);
Outcome cycleLayerVariants(const Arguments& arguments);
Outcome triggerLayerSignal(const Arguments& arguments);
Outcome performLayerInputMediaControl(const Arguments& arguments);

Outcome performSourceAction(const Arguments& arguments);
Outcome performSourceMediaControl(const Arguments& arguments);
Outcome triggerSourceSignal(const Arguments& arguments);
Outcome triggerFilterSignal(const Arguments& arguments);

Error failure(const QString& message);

} // namespace vela::mcp
