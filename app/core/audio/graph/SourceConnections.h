#pragma once

#include "app/core/audio/inputs/HYAudioSubgraph.h"
#include "app/core/interfaces/HYAudioSource.h"

namespace vela {

class HYAudioGraph;
class MixRenderer;

// Which sources the engine plays, and through which subgraphs. Everything that changes runs on the engine's
// configuration queue; the lists may be read from any thread.
class SourceConnections {
public:
    using Subgraph = Ref<HYAudioSubgraph>;
    using Source = Ref<HYAudioSource>;

    SourceConnections(HYAudioGraph& engine, const MixRenderer& renderer) : engine_(engine), renderer_(renderer) {}

    // A new subgraph begins with these settings, and goes on where the one before was removed.
    Subgraph connect(const Source& source, const QVariantMap& settings = {}, const Subgraph& before = nullptr);
    void disconnect(const Source& source);
    bool mute(const Source& source);
    bool unmute(const Source& source);
    void updateVolume(const Source& source);

    // Puts a new subgraph in place of this one, with the same settings. False when it is not connected any more.
    bool restart(const Subgraph& subgraph);

    // The two halves of a restart: between them the sources stay connected, to nothing.
    struct Replaced {
        QVariantMap settings;
        std::vector<Source> sources;
        Subgraph before;
    };
    std::vector<Replaced> takeOut(const std::vector<Subgraph>& subgraphs);
    std::vector<Replaced> takeOutAll();
    void putBack(const std::vector<Replaced>& replaced);

    void pushSettings(const Source& source);
    void popSettings(const Source& source);
    void setSettings(const QVariantMap& settings, const Source& source);
    // Sets one entry of the effects' settings.
    void setEffect(const QString& key, const QVariant& value, const Source& source);

    std::vector<Source> sources() const;
    std::vector<Source> sourcesOf(const Subgraph& subgraph) const;
    std::vector<Subgraph> subgraphs() const;
    // Null also for a source that is connected to nothing.
    Subgraph subgraphOf(const Source& source) const;

private:
    struct Connection {
        Source source;
        Subgraph subgraph;
    };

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

    HYAudioGraph& engine_;
    const MixRenderer& renderer_;
    std::vector<Subgraph> subgraphs_;        // that feed the mixer; the configuration queue's alone, as the next two
    std::map<QString, QVariantMap> parked_;  // settings by source, until they are popped
    std::map<QString, QVariantMap> waiting_; // settings by source, until it is connected

    mutable std::mutex mutex_; // guards the connections
    std::vector<Connection> connections_;
};

} // namespace vela
