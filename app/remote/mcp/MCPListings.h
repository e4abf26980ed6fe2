#pragma once

#include <QVariant>
#include <optional>

namespace vela {
class HYVideoLayer;
}

// What an agent learns of the shows, alike by tools and by resources. None when the show or the layer is not there.
// Main thread.
namespace vela::mcp {

using Payload = std::optional<QVariantMap>;

QVariantMap listDocumentsPayload();
Payload documentSummaryPayload(const QString& documentID);
Payload listLayersPayload(const QString& documentID);
Payload listLayerVariantsPayload(const QString& documentID, const QString& layerID);
Payload listSourcesPayload(const QString& documentID);
Payload listOutputDestinationsPayload(const QString& documentID);
Payload listLayerSetsPayload(const QString& documentID);

QVariantMap layerEntry(const HYVideoLayer& layer);

} // namespace vela::mcp
