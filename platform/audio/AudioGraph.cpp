#include "platform/audio/AudioGraph.h"

#include "platform/audio/AudioRenderPlan.h"
#include "platform/threads/Realtime.h"

#include <QStringList>
#include <algorithm>
#include <map>

namespace vela {

// Guarded by the network's lock.
struct AudioGraph::State {
    std::shared_ptr<AudioRenderNetwork> network = std::make_shared<AudioRenderNetwork>();
    std::map<Node, std::shared_ptr<AudioUnit>> units;
    std::vector<Connection> connections;             // as edited; renders have them from the next update on
    std::vector<std::shared_ptr<AudioUnit>> removed; // renders may still use them until then
    Node lastNode = 0, lastUpdatedNode = 0;
    bool isInitialized = false, isRunning = false;

    bool leads(Node from, Node to) const {
        if (from == to) return true;
        return std::any_of(connections.begin(), connections.end(), [&](const Connection& connection) {
            return connection.source == from && leads(connection.destination, to);
        });
    }
};

AudioGraph::AudioGraph() : state_(std::make_unique<State>()) {}

AudioGraph::~AudioGraph() {
    for (const Node node : nodes()) removeNode(node);
    update();
}

// Nodes

AudioGraph::Node AudioGraph::addNode(AudioUnitKind kind) {
    if (kind == AudioUnitKind::Device) return 0;
    std::lock_guard lock(state_->network->mutex);
    const Node node = ++state_->lastNode;
    std::shared_ptr<AudioUnit> unit(new AudioUnit(kind, state_->network));
    unit->wiring_->node = node;
    state_->units[node] = std::move(unit);
    return node;
}

AudioStatus AudioGraph::removeNode(Node node) {
    std::lock_guard lock(state_->network->mutex);
    const auto found = state_->units.find(node);
    if (found == state_->units.end()) return AudioNodeNotFound;
    std::erase_if(state_->connections, [&](const Connection& connection) {
        return connection.source == node || connection.destination == node;
    });
    state_->removed.push_back(found->second);
    state_->units.erase(found);
    return AudioOk;
}

std::shared_ptr<AudioUnit> AudioGraph::unit(Node node) const {
    std::lock_guard lock(state_->network->mutex);
    const auto found = state_->units.find(node);
    return found == state_->units.end() ? nullptr : found->second;
}

std::vector<AudioGraph::Node> AudioGraph::nodes() const {
    std::lock_guard lock(state_->network->mutex);
    std::vector<Node> all;
    for (const auto& [node, unit] : state_->units) all.push_back(node);
    return all;
}

// Connections

AudioStatus AudioGraph::connect(Node source, uint32_t output, Node destination, uint32_t input) {
    std::lock_guard lock(state_->network->mutex);
    const auto from = state_->units.find(source), to = state_->units.find(destination);
    if (from == state_->units.end() || to == state_->units.end()) return AudioNodeNotFound;
    if (output >= from->second->wiring_->outputBuses.size() || input >= to->second->wiring_->inputs.size())
        return AudioInvalidElement;
    const bool isTaken = std::any_of(state_->connections.begin(), state_->connections.end(), [&](const auto& other) {
        return (other.source == source && other.output == output) ||
               (other.destination == destination && other.input == input);
    });
    if (isTaken || state_->leads(destination, source)) return AudioInvalidConnection;
    state_->connections.push_back({source, output, destination, input});
    return AudioOk;
}

AudioStatus AudioGraph::disconnectInput(Node destination, uint32_t input) {
    std::lock_guard lock(state_->network->mutex);
    if (!state_->units.contains(destination)) return AudioNodeNotFound;
    const auto count = std::erase_if(state_->connections, [&](const Connection& connection) {
        return connection.destination == destination && connection.input == input;
    });
    return count ? AudioOk : AudioNoConnection;
}

// Life

AudioStatus AudioGraph::update() {
    if (isInRealtimeScope()) return AudioWrongThread;
    std::vector<std::shared_ptr<AudioUnit>> removed; // goes after the lock
    AudioStatus status = AudioOk;
    AudioRewiring rewiring(*state_->network);
    removed.swap(state_->removed);
    for (const auto& unit : removed) unit->wiring_->kernel = nullptr;
    state_->network->units.clear();
    for (const auto& [node, unit] : state_->units) {
        state_->network->units.push_back(unit.get());
        for (auto& input : unit->wiring_->inputs) input.neighbour = nullptr;
        if (state_->isInitialized && node > state_->lastUpdatedNode && !unit->wiring_->kernel)
            if (const AudioStatus failed = unit->remakeKernel(true)) status = failed;
    }
    for (const auto& connection : state_->connections) {
        auto& inputs = state_->units[connection.destination]->wiring_->inputs;
        if (connection.input >= inputs.size()) continue; // the unit has fewer buses by now
        inputs[connection.input].neighbour = state_->units[connection.source].get();
        inputs[connection.input].bus = connection.output;
    }
    state_->lastUpdatedNode = state_->lastNode;
    rewiring.publish();
    return status;
}

AudioStatus AudioGraph::initialize() {
    if (isInRealtimeScope()) return AudioWrongThread;
    {
        std::lock_guard lock(state_->network->mutex);
        state_->isInitialized = true;
        state_->lastUpdatedNode = 0; // counts every node as new
    }
    return update();
}

bool AudioGraph::isInitialized() const {
    std::lock_guard lock(state_->network->mutex);
    return state_->isInitialized;
}

AudioStatus AudioGraph::start() {
    std::lock_guard lock(state_->network->mutex);
    if (!state_->isInitialized) return AudioNotInitialized;
    state_->isRunning = true;
    return AudioOk;
}

AudioStatus AudioGraph::stop() {
    std::lock_guard lock(state_->network->mutex);
    state_->isRunning = false;
    return AudioOk;
}

bool AudioGraph::isRunning() const {
    std::lock_guard lock(state_->network->mutex);
    return state_->isRunning;
}

AudioStatus AudioGraph::render(Node node, uint32_t& flags, const AudioTimeStamp& time, uint32_t bus, uint32_t frames,
                               const AudioBufferList& buffers) const {
    return state_->network->render(node, AudioNodeNotFound, flags, time, bus, frames, buffers);
}

QString AudioGraph::description() const {
    std::lock_guard lock(state_->network->mutex);
    QStringList lines{QStringLiteral("AudioGraph %1: %2 nodes, %3, %4")
                          .arg(quintptr(this), 0, 16)
                          .arg(state_->units.size())
                          .arg(state_->isInitialized ? "initialized" : "not initialized")
                          .arg(state_->isRunning ? "running" : "stopped")};
    for (const auto& [node, unit] : state_->units)
        lines << QStringLiteral("  node %1: %2").arg(node).arg(fourCharText(uint32_t(unit->kind())));
    for (const auto& connection : state_->connections)
        lines << QStringLiteral("  node %1 bus %2 -> node %3 bus %4")
                     .arg(connection.source)
                     .arg(connection.output)
                     .arg(connection.destination)
                     .arg(connection.input);
    return lines.join('\n');
}

} // namespace vela
