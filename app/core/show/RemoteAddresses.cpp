#include "app/core/show/RemoteAddresses.h"

#include <QUrl>
#include <atomic>

namespace vela {

namespace {

constexpr int UsualPort = 8989;
std::atomic<int> currentPort = 0;

QString below(const QString& parent, const char* collection, const QString& identifier) {
    if (parent.isEmpty() || identifier.isEmpty()) return {};
    return parent + '/' + collection + '/' + QString::fromLatin1(QUrl::toPercentEncoding(identifier));
}

} // namespace

QString apiEndpointForDocument(const QString& document) {
    return below("/api/v1", "documents", document);
}

QString apiEndpointForLayer(const QString& document, const QString& layer) {
    return below(apiEndpointForDocument(document), "layers", layer);
}

QString apiEndpointForLayerVariant(const QString& document, const QString& layer, const QString& variant) {
    return below(apiEndpointForLayer(document, layer), "variants", variant);
}

QString apiEndpointForLayerSet(const QString& document, const QString& layerSet) {
    return below(apiEndpointForDocument(document), "layer-sets", layerSet);
}

QString apiEndpointForSource(const QString& document, const QString& source) {
    return source.isEmpty() ? QString() : below(apiEndpointForDocument(document), "sources", document + '-' + source);
}

QString apiEndpointForFilter(const QString& document, const QString& source, const QString& filter) {
    return below(apiEndpointForSource(document, source), "filters", filter);
}

QString httpUrlForEndpoint(const QString& endpoint) {
    const int port = currentPort;
    return endpoint.isEmpty() ? QString() : "http://127.0.0.1:" + QString::number(port ? port : UsualPort) + endpoint;
}

void setRemoteControlPort(int port) {
    currentPort = std::max(port, 0);
}

bool isRemoteControlListening() {
    return currentPort != 0;
}

} // namespace vela
