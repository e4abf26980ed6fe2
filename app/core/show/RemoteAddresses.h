#pragma once

#include <QString>

// Where remote control finds the things of a show, by their identifiers. The paths have neither host nor port, and are
// empty when an identifier is. Safe from any thread.

namespace vela {

QString apiEndpointForDocument(const QString& document);
QString apiEndpointForLayer(const QString& document, const QString& layer);
QString apiEndpointForLayerVariant(const QString& document, const QString& layer, const QString& variant);
QString apiEndpointForLayerSet(const QString& document, const QString& layerSet);
// `source` is its own identifier, without the show's in front.
QString apiEndpointForSource(const QString& document, const QString& source);
QString apiEndpointForFilter(const QString& document, const QString& source, const QString& filter);

// The whole address on this machine, for a path with its action or query; empty for none.
QString httpUrlForEndpoint(const QString& endpoint);
// Told by the server; 0 when it has stopped, and the usual port counts again.
void setRemoteControlPort(int port);
bool isRemoteControlListening();

} // namespace vela
