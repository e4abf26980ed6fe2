#include "app/remote/mcp/MCPTools.h"

#include "app/remote/mcp/MCPToolCatalogue.h"
#include "app/remote/server/RemoteExchange.h"
#include "platform/data/Values.h"

namespace vela::mcp {

namespace {

QStringList requiredNames(const Tool& tool) {
    QStringList names;
    for (const Parameter& parameter : tool.parameters)
        if (parameter.kind == Parameter::Text) names.append(parameter.name);
    return names;
}

QVariantMap descriptorOf(const Tool& tool) {
    QVariantMap properties;
    for (const Parameter& parameter : tool.parameters) {
        QVariantMap property{{"type", parameter.kind == Parameter::OptionalInteger ? "integer" : "string"}};
        if (!parameter.description.isEmpty()) property["description"] = parameter.description;
        if (!parameter.words.isEmpty()) property["enum"] = parameter.words;
        properties[parameter.name] = property;
    }
    QVariantMap schema{{"type", "object"}, {"properties", properties}, {"additionalProperties", false}};
    if (!properties.isEmpty()) schema["required"] = requiredNames(tool);
    return {{"name", tool.name}, {"description", tool.description}, {"inputSchema", schema}};
}

bool fits(const Parameter& parameter, const QVariant& value) {
    if (parameter.kind != Parameter::OptionalInteger) return stringValue(value).has_value();
    const auto whole = integerValue(value);
    return whole && double(*whole) == doubleValue(value);
}

// Names all that are required, whichever is missing.
QString missingArgumentText(const Tool& tool) {
    QStringList names = requiredNames(tool);
    if (names.size() > 1) names.last().prepend("or ");
    return "Missing " + names.join(names.size() > 2 ? ", " : " ");
}

} // namespace

const QVariantList& toolDescriptors() {
    static const auto& descriptors = *[] {
        auto* list = new QVariantList;
        for (const Tool& tool : toolCatalogue()) list->append(descriptorOf(tool));
        return list;
    }();
    return descriptors;
}

HYMCPResponse handleToolCall(const QVariantMap& params, const MCPEnvelope& envelope) {
    const auto name = stringValue(params.value("name"));
    if (!name) return envelope.errorResponse(MCPInvalidParameters, "Missing tool name");
    const auto tool = std::ranges::find(toolCatalogue(), *name, &Tool::name);
    if (tool == toolCatalogue().end()) return envelope.errorResponse(MCPInvalidParameters, "Unknown tool: " + *name);

    const QVariantMap sent = mapValue(params.value("arguments")).value_or(QVariantMap());
    Arguments arguments;
    for (const Parameter& parameter : tool->parameters) {
        if (const QVariant value = sent.value(parameter.name); fits(parameter, value))
            arguments[parameter.name] = value;
        else if (parameter.kind == Parameter::Text)
            return envelope.toolError(missingArgumentText(*tool));
    }
    const Outcome outcome = resultFromMain([&] { return tool->run(arguments); });
    return outcome ? envelope.toolResult(*outcome) : envelope.toolError(outcome.error().localizedDescription());
}

} // namespace vela::mcp
