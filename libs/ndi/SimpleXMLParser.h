#pragma once

#include <QVariantMap>
#include <functional>

namespace vela {

// Reads the XML of a peer.
struct SimpleXMLParser {
    static constexpr int mostBytes = 256 * 1024, mostElements = 1000;

    // Hands on {name: {attribute: value}} for each start tag, up to the first error or the last that is allowed.
    // What is too long, is no UTF-8 or declares a document type gives nothing.
    static void parseXMLData(const QByteArray& data, const std::function<void(const QVariantMap&)>& completionHandler);
};

} // namespace vela
