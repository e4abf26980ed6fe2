#include "platform/composition/PatchDescription.h"

#include "platform/composition/CompositionLog.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/data/Values.h"

#include <utility>

namespace vela {

using Description = PatchDescription;

namespace {

constexpr int deepestNesting = 60;
constexpr int longestChain = 300; // of patches in a group: running them is recursive

QVariantMap dictionary(const QVariantMap& from, const char* key) {
    return mapValue(from.value(QLatin1String(key))).value_or(QVariantMap());
}
QString text(const QVariantMap& from, const char* key) {
    return stringValue(from.value(QLatin1String(key))).value_or(QString());
}

// A port's entry is {"value": …}; the value alone is taken, too.
void addPortValues(QVariantMap& values, const QVariantMap& states) {
    for (auto state = states.begin(); state != states.end(); ++state) {
        const auto entry = mapValue(*state);
        values.insert(state.key(), entry && entry->contains(QStringLiteral("value")) ? entry->value("value") : *state);
    }
}

// What a patch may have saved lies in "plugInState", for the older classes in the state itself. A dictionary that
// holds nothing but its own key stands for the value inside.
QVariantMap readSettings(const QVariantMap& state) {
    QVariantMap settings = state;
    for (const char* key : {"nodes", "connections", "publishedInputPorts", "publishedOutputPorts", "plugInState"})
        settings.remove(QLatin1String(key));
    settings.insert(dictionary(state, "plugInState"));
    for (auto setting = settings.begin(); setting != settings.end(); ++setting)
        if (const auto inner = mapValue(*setting); inner && inner->contains(setting.key()))
            *setting = (*inner)[setting.key()];
    return settings;
}

QVariantList entries(const QVariant& value) {
    return value.typeId() == QMetaType::QVariantMap ? value.toMap().values()
                                                    : listValue(value).value_or(QVariantList());
}

class GraphReader {
public:
    explicit GraphReader(Description& group) : group_(group) {}

    void readNodes(const QVariantMap& state, int depth);
    void readConnections(const QVariantMap& state);
    std::vector<Description::PublishedPort> publishedPorts(const QVariantMap& state, const char* key) const;

private:
    int node(const QVariantMap& entry, const char* key) const { return nodes_.value(text(entry, key), -1); }
    void complain(const QString& what) const {
        logComposition(QStringLiteral("Composition group \"%1\": %2").arg(group_.name, what));
    }
    void dropCircles();
    void dropLongChains();
    // Takes away, again and again, the nodes without connections on one side; `visit` sees each connection that goes.
    template <typename Visit>
    void peel(int Description::Connection::*near, int Description::Connection::*far, std::vector<bool>& isGone,
              Visit visit) const;

    Description& group_;
    QHash<QString, int> nodes_; // by key
};

void GraphReader::readNodes(const QVariantMap& state, int depth) {
    for (const QVariant& entry : listValue(state.value(QStringLiteral("nodes"))).value_or(QVariantList())) {
        const auto patch = mapValue(entry);
        if (!patch) continue;
        const QString key = text(*patch, "key");
        if (nodes_.contains(key) && !key.isEmpty())
            complain(QStringLiteral("two patches have the key %1").arg(key));
        else
            nodes_.insert(key, int(group_.nodes.size()));
        group_.nodes.push_back(Description::read(*patch, depth + 1));
    }
}

void GraphReader::readConnections(const QVariantMap& state) {
    QSet<std::pair<int, QString>> taken;
    for (const QVariant& value : entries(state.value(QStringLiteral("connections")))) {
        const QVariantMap entry = mapValue(value).value_or(QVariantMap());
        Description::Connection connection{node(entry, "sourceNode"), node(entry, "destinationNode"),
                                           text(entry, "sourcePort"), text(entry, "destinationPort")};
        if (connection.sourceNode < 0 || connection.destinationNode < 0)
            complain(QStringLiteral("a connection from \"%1\" to \"%2\" leads to no patch")
                         .arg(text(entry, "sourceNode"), text(entry, "destinationNode")));
        else if (std::pair input(connection.destinationNode, connection.destinationPort); taken.contains(input))
            complain(QStringLiteral("two connections lead to %1").arg(connection.destinationPort));
        else {
            taken.insert(input);
            group_.connections.push_back(std::move(connection));
        }
    }
    dropCircles();
    dropLongChains();
}

template <typename Visit>
void GraphReader::peel(int Description::Connection::*near, int Description::Connection::*far, std::vector<bool>& isGone,
                       Visit visit) const {
    const auto& connections = group_.connections;
    std::vector<std::vector<size_t>> leaving(group_.nodes.size());
    std::vector<int> arriving(group_.nodes.size());
    for (size_t i = 0; i < connections.size(); ++i) {
        if (isGone[connections[i].*near] || isGone[connections[i].*far]) continue;
        leaving[connections[i].*near].push_back(i);
        ++arriving[connections[i].*far];
    }
    std::vector<int> free;
    for (size_t i = 0; i < arriving.size(); ++i)
        if (!arriving[i] && !isGone[i]) free.push_back(int(i));
    while (!free.empty()) {
        const int gone = free.back();
        free.pop_back();
        isGone[gone] = true;
        for (size_t i : leaving[gone]) {
            visit(connections[i]);
            if (!--arriving[connections[i].*far]) free.push_back(connections[i].*far);
        }
    }
}

void GraphReader::dropCircles() {
    using Connection = Description::Connection;
    std::vector<bool> isGone(group_.nodes.size());
    peel(&Connection::sourceNode, &Connection::destinationNode, isGone, [](const Connection&) {});
    peel(&Connection::destinationNode, &Connection::sourceNode, isGone, [](const Connection&) {});
    const auto removed = std::erase_if(group_.connections, [&](const Connection& connection) {
        return !isGone[connection.sourceNode] && !isGone[connection.destinationNode];
    });
    if (removed)
        complain(QStringLiteral("patches are connected in a circle; %1 connections are left out").arg(removed));
}

void GraphReader::dropLongChains() {
    using Connection = Description::Connection;
    std::vector<bool> isGone(group_.nodes.size());
    std::vector<int> depth(group_.nodes.size());
    peel(&Connection::sourceNode, &Connection::destinationNode, isGone, [&](const Connection& connection) {
        int& reached = depth[connection.destinationNode];
        reached = std::max(reached, depth[connection.sourceNode] + 1);
    });
    const auto removed = std::erase_if(group_.connections, [&](const Connection& connection) {
        return depth[connection.destinationNode] > longestChain;
    });
    if (removed) complain(QStringLiteral("a chain of patches is too long; %1 connections are left out").arg(removed));
}

std::vector<Description::PublishedPort> GraphReader::publishedPorts(const QVariantMap& state, const char* key) const {
    std::vector<Description::PublishedPort> ports;
    QSet<QString> keys;
    for (const QVariant& value : listValue(state.value(QLatin1String(key))).value_or(QVariantList())) {
        const QVariantMap entry = mapValue(value).value_or(QVariantMap());
        Description::PublishedPort port{node(entry, "node"), text(entry, "port"), text(entry, "key")};
        if (port.node < 0 || port.key.isEmpty() || keys.contains(port.key)) {
            complain(QStringLiteral("the published port \"%1\" is left out").arg(port.key));
            continue;
        }
        keys.insert(port.key);
        ports.push_back(std::move(port));
    }
    return ports;
}

PatchReach reachOf(const Description& patch) {
    const auto info = PatchRegistry::shared().info(patch.className);
    return info ? info->reach : PatchReach();
}

// Whether the group or its user gives the value of a node's input.
bool isFed(const Description& group, int node, const QString& input) {
    return std::ranges::any_of(
               group.connections,
               [&](const auto& each) { return each.destinationNode == node && each.destinationPort == input; }) ||
           std::ranges::any_of(group.publishedInputs,
                               [&](const auto& each) { return each.node == node && each.port == input; });
}

void noteReaches(Description& group) {
    for (int i = 0; i < std::ssize(group.nodes); ++i) {
        const auto& node = group.nodes[i];
        if (!node) continue;
        group.callsAddresses |= node->callsAddresses;
        const bool isUnknown = !node->picturePlaces.isEmpty() && isFed(group, i, reachOf(*node).input);
        for (const QString& place : isUnknown ? QStringList("") : node->picturePlaces)
            if (!place.startsWith(u"data:") && !group.picturePlaces.contains(place)) // else it is here already
                group.picturePlaces.append(place);
    }
}

// A patch may pass on to any output what comes into any input.
void notePicturePlaceInputs(Description& group) {
    std::vector<bool> leadsThere(group.nodes.size());
    const auto leads = [&](int node, const QString& input) {
        return leadsThere[node] || (group.nodes[node] && group.nodes[node]->picturePlaceInputs.contains(input));
    };
    for (bool hasChanged = true; std::exchange(hasChanged, false);)
        for (const auto& each : group.connections)
            if (!leadsThere[each.sourceNode] && leads(each.destinationNode, each.destinationPort))
                leadsThere[each.sourceNode] = hasChanged = true;
    for (const auto& port : group.publishedInputs)
        if (leads(port.node, port.port)) group.picturePlaceInputs.append(port.key);
}

} // namespace

std::shared_ptr<const Description> Description::read(const QVariantMap& patch, int depth) {
    auto description = std::make_shared<Description>();
    const QVariantMap state = dictionary(patch, "state");
    description->className = text(patch, "class");
    if (description->className == u"QCPlugInPatch") description->className = text(patch, "identifier");
    description->name = text(dictionary(state, "userInfo"), "name");
    if (description->name.isEmpty()) description->name = text(patch, "key");
    description->settings = readSettings(state);
    addPortValues(description->inputValues, dictionary(state, "ivarInputPortStates"));
    addPortValues(description->inputValues, dictionary(state, "customInputPortStates"));

    description->isMacro = state.contains(QStringLiteral("nodes"));
    const PatchReach reach = reachOf(*description);
    description->callsAddresses = reach.kind == PatchReach::Calls;
    if (reach.kind == PatchReach::Pictures) {
        description->picturePlaces = {description->inputValues.value(reach.input).toString()};
        description->picturePlaceInputs = {reach.input};
    }
    if (!description->isMacro) return description;
    if (depth > deepestNesting) {
        logComposition(QStringLiteral("Composition group \"%1\" lies too deep and stays empty").arg(description->name));
        return description;
    }
    GraphReader reader(*description);
    reader.readNodes(state, depth);
    reader.readConnections(state);
    description->publishedInputs = reader.publishedPorts(state, "publishedInputPorts");
    description->publishedOutputs = reader.publishedPorts(state, "publishedOutputPorts");
    noteReaches(*description);
    notePicturePlaceInputs(*description);
    return description;
}

} // namespace vela
