#include "app/remote/mcp/MCPToolCatalogue.h"

#include "app/remote/TypeCatalogues.h"
#include "app/remote/mcp/MCPListings.h"

namespace vela::mcp {

namespace {

using Run = decltype(Tool::run);

Run listing(Payload (*list)(const QString& documentID)) {
    return [list](const Arguments& arguments) {
        const QString identifier = arguments["documentID"].toString();
        const Payload payload = list(identifier);
        return payload ? Outcome(*payload) : failure("Document not found: " + identifier);
    };
}

Outcome listLayerVariants(const Arguments& arguments) {
    const Payload payload =
        listLayerVariantsPayload(arguments["documentID"].toString(), arguments["layerID"].toString());
    return payload ? Outcome(*payload) : failure("Document or layer not found");
}

Run typeList(const QString& member, QVariantList (*list)()) {
    return [=](const Arguments&) { return QVariantMap{{member, list()}}; };
}

Run typeDetail(const QString& member, const QString& unknown, Payload (*detail)(const QString& identifier)) {
    return [=](const Arguments& arguments) {
        const QString identifier = arguments[member + "ID"].toString();
        const Payload descriptor = detail(identifier);
        return descriptor ? Outcome(QVariantMap{{member, *descriptor}}) : failure(unknown + identifier);
    };
}

const Parameter documentID{"documentID"}, layerID{"layerID"}, sourceID{"sourceID"};
const QStringList stateEnum{"live", "off", "toggle"};

const auto& tools = *new std::vector<Tool>{
    {"list_documents",
     "List all currently open velaCast documents. Each entry reports its identifier, display title, and whether its "
     "show is currently live.",
     {},
     [](const Arguments&) { return listDocumentsPayload(); }},
    {"set_document_live",
     "Start, stop, or toggle the show (program output) of a document. Going live activates configured output "
     "destinations that have 'starts with show' enabled.",
     {documentID, {"state", "'live' starts the show, 'off' stops it, 'toggle' flips it.", Parameter::Text, stateEnum}},
     setDocumentLive},
    {"list_layers",
     "List all layers in a document. Each layer includes its identifier, name, whether it is currently live, the "
     "identifier of the live variant (if any), and the identifiers of all its variants.",
     {{"documentID", "Identifier of the document (from list_documents)."}},
     listing(listLayersPayload)},
    {"list_layer_variants",
     "List all variants of a specific layer with their identifiers, names, and live state.",
     {documentID, layerID},
     listLayerVariants},
    {"set_layer_live",
     "Turn a layer on, off, or toggle it. If variantID is provided, that specific variant becomes live; otherwise the "
     "currently-edited variant is used (which matches what the user sees selected in the UI).",
     {documentID,
      layerID,
      {"variantID",
       "Optional. Identifier of the variant to activate. Only meaningful when state is 'live' or 'toggle'.",
       Parameter::OptionalText},
      {"state", {}, Parameter::Text, stateEnum}},
     setLayerLive},
    {"list_sources",
     "List all sources in a document. Each source includes its identifier, name, and available actions.",
     {documentID},
     listing(listSourcesPayload)},
    {"perform_source_action",
     "Invoke a named action on a source (e.g. start or stop an SRT receiver).",
     {documentID,
      sourceID,
      {"actionName", "Must be one of the action names returned by list_sources for this source."}},
     performSourceAction},
    {"list_output_destinations",
     "List all output destinations (streaming targets, recorders, virtual cameras, etc.) of a document, with their "
     "identifiers, titles, types, and live state.",
     {documentID},
     listing(listOutputDestinationsPayload)},
    {"set_output_destination_live",
     "Start ('live') or stop ('off') a specific output destination. The destination must be ready and permitted to "
     "start/stop via API.",
     {documentID, {"outputDestinationID"}, {"state", {}, Parameter::Text, {"live", "off"}}},
     setOutputDestinationLive},
    {"list_layer_sets",
     "List all layer sets (scene presets) defined in a document. Each entry reports its identifier, name, and whether "
     "it is currently active.",
     {documentID},
     listing(listLayerSetsPayload)},
    {"recall_layer_set",
     "Recall (apply) a layer set, switching the document's layers to the configuration stored in that preset.",
     {documentID, {"layerSetID"}},
     recallLayerSet},
    {"create_layer",
     "Create a new layer of the given type (composition identifier) in a document. Use the 'layertypes' resource to "
     "find valid layer types. If 'index' is omitted, the new layer is appended at the end. Optional 'name' renames the "
     "newly created layer.",
     {documentID,
      {"layerType", "The compositionIdentifier of a layer template (see the 'layertypes' resource)."},
      {"index", "Optional 0-based insertion index. If omitted or past the end, the layer is appended.",
       Parameter::OptionalInteger},
      {"name", "Optional display name for the new layer.", Parameter::OptionalText}},
     createLayer},
    {"delete_layer", "Delete a layer from a document.", {documentID, layerID}, deleteLayer},
    {"trigger_layer_signal",
     "Trigger a signal input on a layer (the buttons/toggles the layer template exposes, e.g. 'next slide'). Use the "
     "signalKeys returned by list_layer_variants. When variantID is omitted, the currently live variant (or edit "
     "variant if the layer is off) is used.",
     {documentID,
      layerID,
      {"signalKey"},
      {"variantID", "Optional. Target a specific variant's signal.", Parameter::OptionalText}},
     triggerLayerSignal},
    {"trigger_source_signal",
     "Trigger a signal input on a composition-based source. Use the signalKeys field returned by list_sources. Only "
     "composition sources expose signals.",
     {documentID, sourceID, {"signalKey"}},
     triggerSourceSignal},
    {"trigger_filter_signal",
     "Trigger a signal input on a filter attached to a source. Filter IDs and their signalKeys are listed inside "
     "list_sources under each source's 'filters' array.",
     {documentID, sourceID, {"filterID"}, {"signalKey"}},
     triggerFilterSignal},
    {"perform_source_media_control",
     "Send a media-control command (play, pause, stop, seek, ...) to a source. Only works on sources with "
     "'isMediaControllable': true (see list_sources). 'seektotime:<seconds>' seeks to an absolute time in seconds "
     "(e.g. 'seektotime:12.5').",
     {documentID,
      sourceID,
      {"command", "play, pause, stop, reverse, rewind, fastforward, skiptostart, skiptoend, skipback, skipahead, "
                  "record, shuffle, repeat, or 'seektotime:<seconds>'."}},
     performSourceMediaControl},
    {"perform_layer_input_media_control",
     "Send a media-control command to the source plugged into a specific input of a layer variant (e.g. the video "
     "source of a PiP layer). Use the sourceInputKeys returned by list_layer_variants. When variantID is omitted, the "
     "currently live (or edit) variant is used.",
     {documentID,
      layerID,
      {"sourceInputKey"},
      {"command", "See perform_source_media_control for the full list of commands."},
      {"variantID", "Optional. Target a specific variant.", Parameter::OptionalText}},
     performLayerInputMediaControl},
    {"cycle_layer_variants",
     "Change which variant of a layer is live by stepping through its variants. 'next' and 'previous' wrap around; "
     "'first' and 'last' jump to the ends.",
     {documentID, layerID, {"direction", {}, Parameter::Text, {"next", "previous", "first", "last"}}},
     cycleLayerVariants},
    {"list_source_types",
     "List all available source types that can be created in velaCast. Each entry includes a type identifier, display "
     "name, category, and brief description. Use the type identifier as the 'source-type' when creating a new source "
     "via the HTTP API.",
     {},
     typeList("sourceTypes", sourceTypeDescriptors)},
    {"get_source_type",
     "Get details about a specific source type, including the schema of all parameters it accepts (key, name, "
     "description, value type, value range, default value, etc.). Use this before creating a new source to know which "
     "attributes are valid.",
     {{"sourceTypeID", "Identifier of the source type (from list_source_types)."}},
     typeDetail("sourceType", "Unknown source type: ", sourceTypeDetailDescriptorForIdentifier)},
    {"list_layer_types",
     "List all available layer types that can be added to a document. Each entry includes a composition identifier, "
     "display name, category, tagline, description, and version information. Use the composition identifier as "
     "'layerType' when creating a new layer via the HTTP API.",
     {},
     typeList("layerTypes", layerTypeDescriptors)},
    {"get_layer_type",
     "Get details about a specific layer type, including the schema of all parameters it accepts (key, name, "
     "description, value type, value range, default value, etc.). Use this before creating a new layer to know which "
     "attributes are valid.",
     {{"layerTypeID", "Composition identifier of the layer type (from list_layer_types)."}},
     typeDetail("layerType", "Unknown layer type: ", layerTypeDetailDescriptorForIdentifier)},
    {"list_output_destination_types",
     "List all available output destination types (streaming, recording, virtual camera, etc.) that can be created in "
     "velaCast. Each entry includes a type identifier, display name, and brief description. Use the type identifier as "
     "the 'output-destination-type' when creating a new output destination via the HTTP API.",
     {},
     typeList("outputDestinationTypes", outputDestinationTypeDescriptors)},
    {"get_output_destination_type",
     "Get details about a specific output destination type, including the schema of all parameters it accepts (key, "
     "name, description, value type, value range, default value, etc.). Use this before creating a new output "
     "destination to know which attributes are valid.",
     {{"outputDestinationTypeID", "Identifier of the output destination type (from list_output_destination_types)."}},
     typeDetail("outputDestinationType",
                "Unknown output destination type: ", outputDestinationTypeDetailDescriptorForIdentifier)},
};

} // namespace

const std::vector<Tool>& toolCatalogue() {
    return tools;
}

} // namespace vela::mcp
