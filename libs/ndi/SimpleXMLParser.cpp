#include "libs/ndi/SimpleXMLParser.h"

#include <QXmlStreamReader>

namespace vela {

void SimpleXMLParser::parseXMLData(const QByteArray& data,
                                   const std::function<void(const QVariantMap&)>& completionHandler) {
    // The reader would work through a document type, entities and all, before it tells of one.
    if (data.size() > mostBytes || !data.isValidUtf8() || data.contains("<!DOCTYPE")) return;
    QXmlStreamReader xml(QString::fromUtf8(data));
    xml.setNamespaceProcessing(false);
    for (int elements = 0; !xml.atEnd() && elements < mostElements;) {
        if (xml.readNext() != QXmlStreamReader::StartElement) continue;
        QVariantMap attributes;
        for (const QXmlStreamAttribute& attribute : xml.attributes())
            attributes.insert(attribute.qualifiedName().toString(), attribute.value().toString());
        completionHandler({{xml.qualifiedName().toString(), attributes}});
        ++elements;
    }
}

} // namespace vela
