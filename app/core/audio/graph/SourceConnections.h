#pragma once

#include "app/core/audio/inputs/HYAudioSubgraph.h"
#include "app/core/interfaces/HYAudioSource.h"

namespace vela {

class HYAudioGraph;
class MixRenderer;

// The sources that the engine plays, and the subgraphs through which it does. Several sources of one device and the
// same channels share a subgraph.
//
// Safe from any thread but real-time ones. Changes run on the engine's configuration queue, and are in force when the
// call returns.
class SourceConnections {
public:
    using Subgraph = Ref<HYAudioSubgraph>;
    using Source = Ref<HYAudioSource>;

    SourceConnections(HYAudioGraph& engine, const MixRenderer& renderer);

    // Null when the source has no sound to give, or the engine has ended.
    Subgraph connect(const Source& source);
    void disconnect(const Source& source);
    // Fades out those that are about to be disconnected, all together: each by itself would be waited for.
    void fadeOut(const std::vector<Source>& sources);
    // False when the source is not connected, or muted more often than unmuted.
    bool mute(const Source& source);
    bool unmute(const Source& source);
    // After the source's volume or gain changed.
    void updateVolume(const Source& source);
    // Replaces a connected subgraph by a fresh one with the same settings.
    void restart(const Subgraph& subgraph);

    // Settings of a source's subgraph: {"input": …, "effects": …}. Those of a source that is not connected yet wait
    // until it is. Pushed ones are kept while the source connects anew, and put back by pop.
    void pushSettings(const Source& source); // nobody calls it yet
    void popSettings(const Source& source);  // nobody calls it yet
    void setSettings(const QVariantMap& settings, const Source& source);
    void setDynamicsParameters(const QVariantMap& parameters, const Source& source);
    void setDynamicsActive(bool active, const Source& source);

    std::vector<Source> all() const;
    std::vector<Source> of(const Subgraph& subgraph) const;
    std::vector<Subgraph> subgraphs() const;
    // Null also for a source that is connected to nothing.
    Subgraph subgraphOf(const Source& source) const;

    // The two halves of the engine's restart: between them the sources stay connected, to nothing.
    struct Replaced {
        QVariantMap settings;
        std::vector<Source> sources;
        Subgraph before;
    };
    std::vector<Replaced> takeOutAll();
    void putBack(const std::vector<Replaced>& replaced);

private:
    struct Connection {
        Source source;
        Subgraph subgraph;
    };

    // A new subgraph begins with these settings, and goes on where the one before was removed.
    Subgraph connect(const Source& source, const QVariantMap& settings, const Subgraph& before);
    std::vector<Replaced> takeOut(const std::vector<Subgraph>& subgraphs);
    Subgraph findShared(const Source& source) const;
    Subgraph makeSubgraph(const Source& source, const Subgraph& before);
    AudioStatus attach(const Subgraph& subgraph);
    // False while other sources use it.
    bool remove(const Subgraph& subgraph);
    void fadeOut(const std::vector<Subgraph>& subgraphs);
    void record(const Source& source, const Subgraph& subgraph);
    void setVolume(float volume, const Subgraph& subgraph);
    float highestUnmutedVolume(const Subgraph& subgraph, const Source& except = nullptr) const;

    QVariantMap copySettings(const Subgraph& subgraph) const;
    QVariantMap bestSettings(const Subgraph& subgraph) const;
    void pasteSettings(const QVariantMap& settings, const Subgraph& subgraph) const;
    void applySettings(const QVariantMap& settings, const Source& source);
    void setEffect(const QString& key, const QVariant& value, const Source& source);

    HYAudioGraph& engine_;
    const MixRenderer& renderer_;
    const Queue queue_;
    std::vector<Subgraph> subgraphs_;        // that feed the mixer; the configuration queue's alone, as the next two
    std::map<QString, QVariantMap> parked_;  // settings by source, until they are popped
    std::map<QString, QVariantMap> waiting_; // settings by source, until it is connected

    mutable std::mutex mutex_; // guards the connections
    std::vector<Connection> connections_;
};

} // namespace vela
