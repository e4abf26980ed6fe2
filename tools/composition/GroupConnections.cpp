#include "GroupNode.h"
#include "GroupWriter.h"
#include "InputDeclaration.h"
#include "SourceError.h"
#include "platform/composition/logic/Formula.h"
#include "platform/data/Values.h"

// How the writer finds what a formula names, and leads it there.

namespace vela {

static QString typeWord(PortType type) {
    static const QString words[] = {"boolean", "index", "number", "string", "color", "image", "structure", "any"};
    return words[int(type)];
}

static QString portList(const std::vector<Port*>& ports) {
    QStringList keys;
    for (const Port* port : ports) keys.append(port->key());
    return keys.join(QStringLiteral(", "));
}

static bool mayHaveMembers(PortType type) {
    return type == PortType::Any || type == PortType::Structure;
}

// Finding -----------------------------------------------------------------------------------------------------------

std::optional<GroupWriter::Source> GroupWriter::find(const QString& path) {
    const QString first = path.section(u'.', 0, 0);
    if (Node* found = node(first)) return findOutput(*found, path);
    if (!outside_) return std::nullopt;
    const auto source = outside_->find(path);
    return source ? std::optional(bringInside(*source)) : std::nullopt;
}

// The output that the group's "outputs" declare, written now if it was not yet. An empty key means the first one of a
// macro.
const GroupWriter::PublishedPort* GroupWriter::declaredOutput(const QString& key) {
    const AuthoredJson* outputs = source_ ? source_->member(QStringLiteral("outputs")) : nullptr;
    if (!outputs || outputs->members.empty() || (key.isEmpty() && outside_)) return nullptr;
    const QString wanted = key.isEmpty() ? outputs->members.front().first : key;
    if (const AuthoredJson* value = outputs->member(wanted); value && !begunOutputs_.contains(wanted)) {
        begunOutputs_.append(wanted);
        addOutput(wanted, *value);
    }
    for (const PublishedPort& port : publishedOutputs_)
        if (port.key == wanted) return &port;
    return nullptr;
}

bool GroupWriter::hasOneOutput() const {
    const AuthoredJson* outputs = source_->member(QStringLiteral("outputs"));
    return outputs && outputs->members.size() == 1;
}

// "name" alone means the first output, "name.port" another one, "name.inner.port" a patch within the group.
std::optional<GroupWriter::Source> GroupWriter::findOutput(Node& node, const QString& path) {
    const QString second = path.section(u'.', 1, 1), name = node.name;
    if (const Port* port = node.model->output(second)) return Source{name, second, name + u'.' + second, port->type()};
    if (node.inside) {
        if (const PublishedPort* port = node.inside->declaredOutput(second))
            return Source{name, port->key, second.isEmpty() ? name : name + u'.' + second, port->type};
        if (node.macro && node.inside->hasOneOutput()) // whose entry may be meant
            if (const PublishedPort* port = node.inside->declaredOutput({}); port && mayHaveMembers(port->type))
                return Source{name, port->key, name, port->type};
        Node* inner = node.macro ? nullptr : node.inside->node(second);
        const auto source = inner ? node.inside->findOutput(*inner, path.section(u'.', 1)) : std::nullopt;
        if (source) {
            const QString key = source->node + u'.' + source->port;
            node.inside->publish(*source, key);
            return Source{name, key, name + u'.' + source->path, source->type};
        }
    }
    const auto& outputs = node.model->outputs();
    if (!outputs.empty() && (second.isEmpty() || mayHaveMembers(outputs[0]->type())))
        return Source{name, outputs[0]->key(), name, outputs[0]->type()};
    return std::nullopt;
}

GroupWriter::Source GroupWriter::bringInside(const Source& source) {
    const QString key = source.node + u'.' + source.port;
    if (!node(key)) {
        addSplitter(key, {{"type", typeWord(source.type)}}, 0);
        publishInput(key);
        outside_->link(source, name_, key);
    }
    return {key, splitterOutput, source.path, source.type};
}

void GroupWriter::publish(const Source& source, const QString& key) {
    for (const PublishedPort& port : publishedOutputs_)
        if (port.key == key) return;
    publishedOutputs_.push_back({source.node, source.port, key, source.type});
}

// Connecting --------------------------------------------------------------------------------------------------------

void GroupWriter::link(const Source& source, const QString& node, const QString& port) {
    connections_.insert(node + u'.' + port, QVariantMap{{"sourceNode", source.node},
                                                        {"sourcePort", source.port},
                                                        {"destinationNode", node},
                                                        {"destinationPort", port}});
}

void GroupWriter::connect() {
    for (size_t i = 0, count = nodes_.size(); i < count; ++i) {
        Node& node = *nodes_[i];
        if (!node.inside) continue;
        try {
            node.inside->connect();
        } catch (SourceError& error) {
            if (node.macro && error.file.isEmpty()) error.file = node.macro->file;
            throw;
        }
    }
    for (size_t i = 0, count = nodes_.size(); i < count; ++i)
        if (nodes_[i]->json) connectNode(*nodes_[i]);
    if (const AuthoredJson* outputs = source_->member(QStringLiteral("outputs")))
        for (const auto& [key, value] : outputs->members) declaredOutput(key);
}

// No patch of a circle could run first. A group counts as one patch.
void GroupWriter::refuseCircles() const {
    QMultiMap<QString, QString> needs;
    for (const QVariant& entry : connections_) {
        const QVariantMap connection = entry.toMap();
        needs.insert(connection["destinationNode"].toString(), connection["sourceNode"].toString());
    }
    QStringList way;
    const auto follow = [&](const auto& self, const QString& name) -> void {
        if (const qsizetype first = way.indexOf(name); first >= 0) {
            QStringList circle = way.mid(first);
            circle.removeIf([this](const QString& member) { return !node(member)->json; }); // not the author's
            if (circle.isEmpty()) circle.append(name);
            const AuthoredJson* json = node(circle.first())->json;
            SourceError error{(json ? json : source_)->line,
                              QStringLiteral("a circle: %1 needs %2").arg(circle.join(u" needs "), circle.first())};
            error.file = file_;
            throw error;
        }
        way.append(name);
        for (const QString& needed : needs.values(name)) self(self, needed);
        needs.remove(name);
        way.removeLast();
    };
    for (const auto& node : nodes_) follow(follow, node->name);
}

void GroupWriter::connectNode(Node& node) {
    static const QStringList ownKeys{"class", "nodes", "outputs"};
    for (const auto& [key, value] : node.json->members) {
        if (node.settings.contains(key) || ownKeys.contains(key) || (key == u"inputs" && node.inside && !node.macro))
            continue;
        setValue(node, key, value);
    }
}

void GroupWriter::setValue(Node& node, const QString& key, const AuthoredJson& value) {
    const Port* port = node.input(key);
    if (!port)
        throw SourceError{value.line, QStringLiteral("%1 (%2) has no input %3; it has %4")
                                          .arg(node.name, node.className, key, portList(node.model->inputs()))};
    if (value.kind == AuthoredJson::Text && value.scalar.toString().startsWith(u'='))
        setFormula(node, key, value);
    else if (value.kind != AuthoredJson::Null)
        setConstant(node, key, constant(value), value.line);
}

void GroupWriter::setFormula(Node& node, const QString& key, const AuthoredJson& value) {
    const QString text = value.scalar.toString().mid(1).trimmed();
    const auto formula = Formula::parse(text);
    if (!formula) throw SourceError{value.line, formula.error().localizedDescription()};
    if (formula->names().isEmpty()) {
        setConstant(node, key, formula->evaluate({}), value.line);
        return;
    }
    std::vector<Source> sources;
    for (const QString& name : formula->names()) {
        const auto source = find(name);
        if (source)
            sources.push_back(*source);
        else if (!formulaSurrounding(name.section(u'.', 0, 0)))
            throw SourceError{value.line, QStringLiteral("nothing is called %1").arg(name)};
    }
    if (sources.size() == 1 && sources[0].path == text) {
        link(sources[0], node.name, key);
        return;
    }
    Node& expression = addNode(node.name + u'.' + key + u'=', QStringLiteral("Expression"), value.line);
    expression.settings.insert(QStringLiteral("expression"), text);
    for (const Source& source : sources) link(source, expression.name, source.path);
    link({expression.name, QStringLiteral("result"), {}, PortType::Any}, node.name, key);
}

void GroupWriter::setConstant(Node& node, const QString& key, const QVariant& value, int line) {
    const Port& port = *node.input(key);
    // Files hold colours as dictionaries, and pictures as the bytes of their own file.
    QVariant stored = convertedPortValue(value, port.type());
    if (port.type() == PortType::Color) stored = propertyListFromPortValue(stored);
    if (port.type() == PortType::Image && stored.isValid()) stored = value;
    const QStringList& menu = port.attributes().menuItems;
    if (port.type() == PortType::Index && value.typeId() == QMetaType::QString) {
        const auto item = std::find_if(menu.begin(), menu.end(), [&](const QString& title) {
            return title.compare(value.toString(), Qt::CaseInsensitive) == 0;
        });
        stored = item == menu.end() ? QVariant() : qlonglong(item - menu.begin());
    }
    if (!stored.isValid())
        throw SourceError{line,
                          QStringLiteral("%1.%2 wants %3")
                              .arg(node.name, key,
                                   menu.isEmpty() ? QStringLiteral("a value of the type %1").arg(typeWord(port.type()))
                                                  : QStringLiteral("one of ") + menu.join(QStringLiteral(", ")))};
    node.inputs.insert(key, QVariantMap{{"value", stored}});
}

// A value alone, a formula, or {"type": …, "value": …}.
void GroupWriter::addOutput(const QString& key, const AuthoredJson& value) {
    const AuthoredJson* inner = value.member(QStringLiteral("value"));
    const AuthoredJson& content = inner ? *inner : value;
    const bool isFormula = content.kind == AuthoredJson::Text && content.scalar.toString().startsWith(u'=');
    QString type = value.text(QStringLiteral("type"));
    if (type.isEmpty() && isFormula) {
        const QString text = content.scalar.toString().mid(1).trimmed();
        if (const auto source = find(text); source && source->path == text) {
            publish(*source, key);
            return;
        }
    }
    if (type.isEmpty()) type = isFormula ? typeWord(PortType::Any) : InputDeclaration::read(key, content).type;
    Node& splitter = addSplitter(key + u'=', {{"type", type}}, value.line);
    setValue(splitter, splitterInput, content);
    publish({splitter.name, splitterOutput, {}, splitter.model->output(splitterOutput)->type()}, key);
}

} // namespace vela
