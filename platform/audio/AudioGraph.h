#pragma once

#include "platform/audio/AudioUnit.h"

namespace vela {

// Units wired to each other. The wiring is edited node by node and takes effect with `update`, all of it between two
// renders. Safe from any thread.
class AudioGraph {
public:
    using Node = int32_t; // from 1 on, never used again
    struct Connection {
        Node source = 0; // 0: a callback
        uint32_t output = 0;
        Node destination = 0;
        uint32_t input = 0;
    };

    AudioGraph();
    // Nobody may render any more.
    ~AudioGraph();
    AudioGraph(const AudioGraph&) = delete;
    AudioGraph& operator=(const AudioGraph&) = delete;

    // 0 for a device unit: those stand outside of graphs.
    Node addNode(AudioUnitKind kind);
    // Takes its connections along. The unit itself lives on with those who hold it, but no longer renders.
    AudioStatus removeNode(Node node);
    // Null when there is no such node. Not for rendering threads, which use `render` below.
    std::shared_ptr<AudioUnit> unit(Node node) const;
    std::vector<Node> nodes() const;

    // Each output feeds one input. AudioInvalidElement for a bus that is not there, AudioInvalidConnection when either
    // end is taken or sound would run in a circle.
    AudioStatus connect(Node source, uint32_t output, Node destination, uint32_t input);
    // AudioNoConnection when there is none.
    AudioStatus disconnectInput(Node destination, uint32_t input);

    // When it returns, renders use the new wiring and nothing that was removed. It waits for a render in progress,
    // never for one to come. In an initialised graph it also initialises the new nodes.
    AudioStatus update();

    // Initialises every node, also those that lead nowhere, and updates.
    AudioStatus initialize();
    bool isInitialized() const;
    // Only says so: a graph runs when somebody pulls it. AudioNotInitialized before `initialize`.
    AudioStatus start();
    AudioStatus stop();
    bool isRunning() const;

    // Renders an output bus of a node as AudioUnit::render does. For rendering threads: the node may be removed at any
    // time, and then it is an AudioNodeNotFound.
    AudioStatus render(Node node, uint32_t& flags, const AudioTimeStamp& time, uint32_t bus, uint32_t frames,
                       const AudioBufferList& buffers) const;

    // Nodes and connections, a line each.
    QString description() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace vela
