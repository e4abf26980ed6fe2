#include "GroupWriter.h"

#include "GroupNode.h"
#include "InputDeclaration.h"
#include "SourceError.h"
#include "platform/composition/PatchRegistry.h"

namespace vela {

GroupWriter::GroupWriter(AuthoredSources& sources, QString file, GroupWriter* outside, QString name)
    : sources_(sources), file_(std::move(file)), outside_(outside), name_(std::move(name)) {}
GroupWriter::~GroupWriter() = default;

const Port* GroupWriter::Node::input(const QString& key) const {
    if (const Port* port = model->inputToSet(key)) return port;
    return inside ? inside->publishedInput(key) : nullptr;
}

GroupWriter::Node* GroupWriter::node(const QString& name) const {
    for (const auto& node : nodes_)
        if (node->name == name) return node.get();
    return nullptr;
}

const Port* GroupWriter::publishedInput(const QString& key) const {
    for (const PublishedPort& port : publishedInputs_)
        if (port.key == key) return node(port.node)->model->input(splitterInput);
    return nullptr;
}

QVariant GroupWriter::constant(const AuthoredJson& json) const {
    if (json.members.size() != 1 || json.members[0].first != u"file") return json.value();
    return sources_.read(file_, json.text(QStringLiteral("file")), json.line);
}

// Declaring ---------------------------------------------------------------------------------------------------------

GroupWriter::Node& GroupWriter::addNode(const QString& name, const QString& className, int line) {
    if (node(name)) throw SourceError{line, QStringLiteral("two patches or inputs are called %1").arg(name)};
    auto node = std::make_unique<Node>();
    node->name = name;
    node->className = className;
    node->line = line;
    node->model = PatchRegistry::shared().make(className);
    if (!node->model) throw SourceError{line, QStringLiteral("there is no patch class %1").arg(className)};
    nodes_.push_back(std::move(node));
    return *nodes_.back();
}

GroupWriter::Node& GroupWriter::addSplitter(const QString& name, const QVariantMap& port, int line) {
    Node& node = addNode(name, QStringLiteral("QCSplitter"), line);
    node.settings.insert(QStringLiteral("port"), port);
    node.model->setSerializedValue(port, QStringLiteral("port"));
    return node;
}

void GroupWriter::publishInput(const QString& key) {
    publishedInputs_.push_back({key, splitterInput, key, PortType::Any});
}

void GroupWriter::declare(const AuthoredJson& group) {
    source_ = &group;
    if (const AuthoredJson* inputs = group.member(QStringLiteral("inputs")))
        for (const auto& [key, json] : inputs->members) {
            const InputDeclaration declaration = InputDeclaration::read(key, json);
            Node& splitter = addSplitter(key, declaration.port, json.line);
            const AuthoredJson* value =
                json.kind == AuthoredJson::Object ? json.member(QStringLiteral("value")) : &json;
            if (value && value->kind != AuthoredJson::Null)
                setConstant(splitter, splitterInput, constant(*value), value->line);
            publishInput(key);
        }
    const AuthoredJson* nodes = group.member(QStringLiteral("nodes"));
    if (!nodes || nodes->kind != AuthoredJson::Object)
        throw SourceError{group.line, QStringLiteral("\"nodes\": {\"name\": {…}, …} is missing")};
    for (const auto& [name, json] : nodes->members) declareNode(name, json);
}

void GroupWriter::declareNode(const QString& name, const AuthoredJson& json) {
    const QString className = json.text(QStringLiteral("class"));
    const auto macro = sources_.macros.find(className);
    Node& node = addNode(name, macro == sources_.macros.end() ? className : QStringLiteral("Macro"), json.line);
    node.json = &json;
    if (macro != sources_.macros.end()) {
        useMacro(node, macro->second);
        return;
    }
    for (const QString& key : node.model->plugInKeys())
        if (const AuthoredJson* setting = json.member(key)) {
            node.settings.insert(key, constant(*setting));
            node.model->setSerializedValue(node.settings[key], key);
        }
    if (!json.member(QStringLiteral("nodes"))) return;
    node.inside = std::make_unique<GroupWriter>(sources_, file_, this, name);
    node.inside->depth_ = depth_;
    node.inside->declare(json);
}

// A macro sees its own inputs alone, so that it means the same wherever it is used.
void GroupWriter::useMacro(Node& node, const AuthoredMacro& macro) {
    if (depth_ > 30)
        throw SourceError{node.line, QStringLiteral("the macro %1 contains itself").arg(node.json->text("class"))};
    node.macro = &macro;
    node.inside = std::make_unique<GroupWriter>(sources_, macro.file);
    node.inside->depth_ = depth_ + 1;
    try {
        node.inside->declare(macro.json);
    } catch (SourceError& error) {
        if (error.file.isEmpty()) error.file = macro.file;
        throw;
    }
}

// Writing -----------------------------------------------------------------------------------------------------------

QVariantMap GroupWriter::Node::dictionary() const {
    QVariantMap state = inside ? inside->state() : QVariantMap();
    if (!settings.isEmpty()) state.insert(QStringLiteral("plugInState"), settings);
    if (!inputs.isEmpty()) state.insert(QStringLiteral("customInputPortStates"), inputs);
    QVariantMap patch{{"class", className}, {"key", name}, {"state", state}};
    if (const auto info = PatchRegistry::shared().info(className); info && !info->attributes.isEmpty()) {
        patch.insert(QStringLiteral("class"), QStringLiteral("QCPlugInPatch"));
        patch.insert(QStringLiteral("identifier"), className);
    }
    return patch;
}

QVariantMap GroupWriter::state() const {
    refuseCircles();
    QVariantList nodes;
    for (const auto& node : nodes_) nodes.append(node->dictionary());
    const auto list = [](const std::vector<PublishedPort>& ports) {
        QVariantList result;
        for (const PublishedPort& port : ports)
            result.append(QVariantMap{{"node", port.node}, {"port", port.port}, {"key", port.key}});
        return result;
    };
    return {{"nodes", nodes},
            {"connections", connections_},
            {"publishedInputPorts", list(publishedInputs_)},
            {"publishedOutputPorts", list(publishedOutputs_)}};
}

QVariantMap GroupWriter::inputDefaults() const {
    QVariantMap defaults;
    for (const PublishedPort& port : publishedInputs_)
        if (const QVariantMap state = node(port.node)->inputs.value(port.port).toMap(); !state.isEmpty())
            defaults.insert(port.key, state.value(QStringLiteral("value")));
    return defaults;
}

} // namespace vela
