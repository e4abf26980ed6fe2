#include "app/remote/mcp/MCPResources.h"

#include "app/remote/TypeCatalogues.h"
#include "app/remote/mcp/MCPListings.h"
#include "app/remote/server/RemoteExchange.h"
#include "platform/data/Values.h"

namespace vela::mcp {

namespace {

const QString Scheme = QStringLiteral("velacast://"), MimeType = QStringLiteral("application/json");

struct Entry {
    QString path, name, description;
};

const Entry fixedResources[] = {
    {"documents", "Documents", "List of all currently open velaCast documents."},
    {"layertypes", "Layer types",
     "Global catalog of installed layer templates. Each entry's 'id' is the compositionIdentifier you pass as "
     "'layerType' to the create_layer tool."},
    {"sourcetypes", "Source types",
     "Global catalog of available source types. Each entry's 'id' is the type identifier you pass as 'source-type' "
     "when creating a source."},
    {"outputdestinationtypes", "Output destination types",
     "Global catalog of available output destination types. Each entry's 'id' is the type identifier you pass as "
     "'output-destination-type' when creating an output destination."}};

// The path follows that of the show, and the show's name follows the name.
const Entry resourcesOfDocument[] = {
    {"", "Document: ", "Summary of the document including show state and identifier."},
    {"/layers", "Layers of ", "All layers in this document with live state and variants."},
    {"/sources", "Sources of ", "All sources in this document with their available actions."},
    {"/output-destinations", "Output destinations of ",
     "Streaming, recording, and virtual-camera targets of this document."},
    {"/layer-sets", "Layer sets of ", "Scene presets (layer sets) defined in this document."}};

const Entry resourceTemplates[] = {
    {"", "Document by ID", "Summary of a specific document."},
    {"/layers", "Layers of a document", "All layers in a document with live state and variants."},
    {"/layers/{layerID}/variants", "Variants of a layer", "All variants (settings) of a specific layer."},
    {"/sources", "Sources of a document", "All sources in a document with their available actions."},
    {"/output-destinations", "Output destinations of a document", "Streaming, recording, and virtual-camera targets."},
    {"/layer-sets", "Layer sets of a document", "Scene presets of a document."}};

QVariantMap listed(const QString& addressKey, const QString& path, const QString& name, const QString& description) {
    return {{addressKey, Scheme + path}, {"name", name}, {"description", description}, {"mimeType", MimeType}};
}

Payload readBelowDocument(const QString& documentID, const QStringList& rest) {
    if (rest.isEmpty()) return documentSummaryPayload(documentID);
    if (rest.size() == 3 && rest[0] == "layers" && rest[2] == "variants")
        return listLayerVariantsPayload(documentID, rest[1]);
    const QString list = rest.join('/');
    if (list == "layers") return listLayersPayload(documentID);
    if (list == "sources") return listSourcesPayload(documentID);
    if (list == "output-destinations") return listOutputDestinationsPayload(documentID);
    if (list == "layer-sets") return listLayerSetsPayload(documentID);
    return {};
}

Payload readResource(const QString& uri) {
    if (!uri.startsWith(Scheme) || uri.count('/') > 6) return {};
    const QString path = uri.mid(Scheme.size());
    if (path == "layertypes") return QVariantMap{{"layertypes", layerTypeDescriptors()}};
    if (path == "sourcetypes") return QVariantMap{{"sourceTypes", sourceTypeDescriptors()}};
    if (path == "outputdestinationtypes")
        return QVariantMap{{"outputDestinationTypes", outputDestinationTypeDescriptors()}};
    const QStringList pieces = path.split('/');
    if (pieces[0] != "documents") return {};
    return resultFromMain(
        [&] { return pieces.size() == 1 ? listDocumentsPayload() : readBelowDocument(pieces[1], pieces.mid(2)); });
}

} // namespace

QVariantMap listResourcesPayload() {
    QVariantList resources;
    for (const auto& [path, name, description] : fixedResources)
        resources.append(listed("uri", path, name, description));
    for (const QVariant& each : resultFromMain(listDocumentsPayload).value("documents").toList()) {
        const QString identifier = each.toMap()["id"].toString(), title = each.toMap()["title"].toString();
        for (const auto& [path, name, description] : resourcesOfDocument)
            resources.append(listed("uri", "documents/" + identifier + path, name + title, description));
    }
    return {{"resources", resources}};
}

QVariantMap listResourceTemplatesPayload() {
    QVariantList templates;
    for (const auto& [path, name, description] : resourceTemplates)
        templates.append(listed("uriTemplate", "documents/{documentID}" + path, name, description));
    return {{"resourceTemplates", templates}};
}

HYMCPResponse handleResourcesRead(const QVariantMap& params, const MCPEnvelope& envelope) {
    const auto uri = stringValue(params.value("uri"));
    if (!uri) return envelope.errorResponse(MCPInvalidParameters, "Missing 'uri' parameter");
    const Payload resource = readResource(*uri);
    if (!resource) return envelope.errorResponse(MCPResourceNotFound, "Resource not found: " + *uri);
    const QVariantMap content{{"uri", *uri}, {"mimeType", MimeType}, {"text", payloadText(*resource)}};
    return envelope.resultResponse({{"contents", QVariantList{content}}});
}

} // namespace vela::mcp
