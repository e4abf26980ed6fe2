#include "app/base/files/HYFCPInterchangeXML.h"

#include "libs/foundation/Strings.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/threads/Log.h"

#include <QFileInfo>
#include <QUrl>

namespace vela {

static void handleXMLError(const QString& description) {
    velaLog(LogExport, 1, QStringLiteral("error: %1").arg(description));
}

HYFCPInterchangeXML::HYFCPInterchangeXML() {
    const QString path = Bundle::main().resource(QStringLiteral("NMHY2FCPInterchangeDocument"), QStringLiteral("xml"));
    if (path.isEmpty()) return;
    auto text = readFile(path);
    QString error = text.error().localizedDescription();
    if (!text || !xmlDocument_.setContent(*text, &error)) handleXMLError(error);
}

QString HYFCPInterchangeXML::fileNameForMovieFile(const QString& name, const QString& folder) {
    const QString suffix = QFileInfo(name).suffix();
    const QString base = suffix.isEmpty() ? name : name.chopped(suffix.size() + 1);
    return folder + (folder.endsWith(u'/') ? QString() : QStringLiteral("/")) + base + QStringLiteral(".xml");
}

QString HYFCPInterchangeXML::clipUUIDForMovieFile(const QString& name) {
    return md5(name);
}

void HYFCPInterchangeXML::setValue(const QVariant& value, const QString& nodePath) {
    if (nodePath.isEmpty()) return;
    QList<QDomNode> nodes{xmlDocument_};
    for (const QString& name : nodePath.split(u'/', Qt::SkipEmptyParts)) {
        QList<QDomNode> children;
        for (const QDomNode& node : nodes) {
            for (auto child = node.firstChildElement(name); !child.isNull(); child = child.nextSiblingElement(name))
                children.append(child);
        }
        nodes = children;
    }
    if (nodes.size() != 1) {
        velaLog(LogExport, 1, QStringLiteral("Error in XMLStructure -[HYFCPInterchangeXML setValue:forNodePath:]"));
        return;
    }
    QDomNode node = nodes.first();
    while (node.hasChildNodes()) node.removeChild(node.firstChild());
    const QString text =
        value.typeId() == QMetaType::QUrl ? QString::fromUtf8(value.toUrl().toEncoded()) : value.toString();
    if (!text.isEmpty()) node.appendChild(xmlDocument_.createTextNode(text));
}

bool HYFCPInterchangeXML::writeToFile(const QString& path) const {
    if (xmlDocument_.isNull()) return false;
    auto written = writeFileAtomically(path, xmlDocument_.toByteArray(4));
    if (!written) handleXMLError(written.error().localizedDescription());
    return bool(written);
}

} // namespace vela
