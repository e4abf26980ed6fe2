// A document with layers and sources, as small as the engine lets it be.
#pragma once

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/graph/SourceConnections.h"
#include "app/core/audio/inputs/HYAudioInputSubgraph.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "app/core/interfaces/AudioInputDevice.h"
#include "platform/audio/HYAudioRingBuffer.h"
#include "platform/object/ListController.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"
#include "platform/threads/EngineDrift.h"

#include <cmath>
#include <gtest/gtest.h>
#include <thread>

namespace vela::testing {

class Layer : public Object, public AudioLayer {
public:
    explicit Layer(const QString& identifier, float volume = 1) {
        state.identifier = identifier;
        state.canHaveAudio = true;
        state.userControlVolume = volume;
        state.liveState = HYLiveState::Live;
    }
    AudioState audioState() const override {
        std::lock_guard lock(mutex);
        return state;
    }
    void setUserControlVolume(float volume) override {
        {
            std::lock_guard lock(mutex);
            state.userControlVolume = volume;
        }
        NotificationCenter::shared().post(HYLayerChangeNotification, this,
                                          {{HYLayerChangeNotificationChange, "userControlVolume"}});
    }
    Ref<HYAudioSource> connectedAudioSource() const override { return source.lock(); }

    mutable std::mutex mutex;
    AudioState state;
    Weak<HYAudioSource> source;
};

// Hands buffers on to whoever asked for them.
template <typename Interface> class Pushing : public Interface {
public:
    void addAudioDelegate(const Ref<HYAudioDataProviderDelegate>& delegate) override {
        std::lock_guard lock(mutex_);
        delegates_.push_back(delegate);
    }
    void removeAudioDelegate(const HYAudioDataProviderDelegate* delegate) override {
        std::lock_guard lock(mutex_);
        std::erase_if(delegates_, [&](const auto& one) { return one.lock().get() == delegate; });
    }
    void push(const SampleBufferRef& buffer) {
        std::lock_guard lock(mutex_);
        for (const auto& weak : delegates_)
            if (const auto delegate = weak.lock()) delegate->providerDidOutputAudioSampleBuffer(*this, buffer);
    }

private:
    std::mutex mutex_;
    std::vector<Weak<HYAudioDataProviderDelegate>> delegates_;
};
using Provider = Pushing<HYAudioDataProvider>;

// A capture card, or a feed from the network.
class Card : public Pushing<AudioInputDevice> {
public:
    explicit Card(const QString& identifier) : identifier_(identifier) {}
    QString deviceIdentifier() const override { return identifier_; }
    QList<int> validateChannelMap(const QList<int>& map) const override { return map; }

private:
    const QString identifier_;
};

// A capture device with a sound device behind it.
class Microphone : public AudioInputDevice {
public:
    explicit Microphone(const QString& uid) : uid_(uid) {}
    QString deviceIdentifier() const override { return uid_; }
    QString audioDeviceUid() const override { return uid_; }
    QList<int> validateChannelMap(const QList<int>& map) const override { return map; }
    void addAudioDelegate(const Ref<HYAudioDataProviderDelegate>&) override { ++delegates; }
    void removeAudioDelegate(const HYAudioDataProviderDelegate*) override { --delegates; }
    std::atomic<int> delegates{0};

private:
    const QString uid_;
};

// A subgraph that plays a function of the sample time, so that every sample is known.
class SignalSubgraph : public HYAudioSubgraph {
public:
    using Signal = std::function<float(int64_t sampleTime)>;
    SignalSubgraph(HYAudioGraph& engine, Signal signal, std::shared_ptr<std::atomic<int>> renders)
        : graph_(engine.audioGraph()), node_(graph_->addNode(AudioUnitKind::Varispeed)) {
        graph_->unit(node_)->setInputCallback(
            0, [signal = std::move(signal), renders](auto&, const AudioTimeStamp& time, uint32_t, uint32_t frames,
                                                     const AudioBufferList& list) {
                ++*renders;
                for (uint32_t f = 0; f < frames; ++f)
                    for (const auto& buffer : list) buffer.samples()[f] = signal(int64_t(time.sampleTime) + f);
                return AudioOk;
            });
    }
    AudioGraph::Node lastNode() const override { return node_; }
    AudioStatus removeFromMasterGraph() override {
        graph_->removeNode(node_);
        return graph_->update();
    }
    QVariantMap subgraphSettingsDictionaryRepresentation() const override {
        return {{"typeIdentifier", "input"}, {"unmutedClients", unmutedClients.load()}};
    }
    void configureSubgraphWithSettings(const QVariantMap& settings) override {
        unmutedClients = settings.value("unmutedClients").toInt();
    }
    std::optional<HYAudioLevels> audioLevelsAtTapPosition(uint64_t) const override { return std::nullopt; }

private:
    const std::shared_ptr<AudioGraph> graph_;
    AudioGraph::Node node_;
};

class Source : public Object, public HYAudioSource {
public:
    explicit Source(const QString& identifier, AudioInputKind kind = AudioInputKind::Pushed) : kind(kind) {
        state.identifier = identifier;
        state.volume = 1;
        state.muted = false;
    }
    AudioState audioState() const override {
        std::lock_guard lock(mutex);
        return state;
    }
    QList<Ref<AudioLayer>> connectedLayers() const override {
        std::lock_guard lock(mutex);
        return layers;
    }
    void setSubgraph(const Ref<HYAudioSubgraph>& now) override {
        std::lock_guard lock(mutex);
        subgraph_ = now;
    }
    Ref<HYAudioSubgraph> subgraph() const {
        std::lock_guard lock(mutex);
        return subgraph_.lock();
    }
    AudioInputKind audioInputKind() const override { return kind; }
    QString audioDescription() const override { return state.identifier; }
    Ref<HYAudioDataProvider> audioDataProvider() const override { return provider; }
    Ref<AudioInputDevice> audioInputDevice() const override { return device; }
    Ref<HYAudioSubgraph> makeAudioSubgraph(const Ref<HYAudioGraph>& engine) override {
        return make<SignalSubgraph>(*engine, signal, renders);
    }

    const AudioInputKind kind;
    mutable std::mutex mutex;
    AudioState state;
    QList<Ref<AudioLayer>> layers;
    Weak<HYAudioSubgraph> subgraph_;
    Ref<Provider> provider = std::make_shared<Provider>();
    Ref<AudioInputDevice> device;
    SignalSubgraph::Signal signal;
    std::shared_ptr<std::atomic<int>> renders = std::make_shared<std::atomic<int>>(0);
};

class Show : public Object {
public:
    explicit Show(double sampleRate = 48000) : sampleRate_(sampleRate) {}
    HYAudioGraph::Context context() const { return {7, sampleRate_, layers_, drift_}; }
    Ref<ListController> layersController() const { return layers_; }
    std::shared_ptr<EngineDrift> audioEngineDriftMeter() const { return drift_; }

    // A source that is heard through a live layer of its own. With a signal it plays that.
    Ref<Source> addSource(const QString& name, SignalSubgraph::Signal signal = {}, float volume = 1) {
        auto source = make<Source>(name, signal ? AudioInputKind::Own : AudioInputKind::Pushed);
        source->signal = std::move(signal);
        addSource(source, volume);
        return source;
    }
    void addSource(const Ref<Source>& source, float volume = 1) {
        auto layer = make<Layer>("layer of " + source->state.identifier, volume);
        layer->source = source;
        source->layers = {layer};
        layers_->insertObject(layer);
    }

private:
    const double sampleRate_;
    const Ref<ListController> layers_ = make<ListController>();
    const std::shared_ptr<EngineDrift> drift_ = std::make_shared<EngineDrift>();
};

inline int64_t endOf(const HYAudioRingBuffer& ring) {
    int64_t end = 0;
    HYAudioRingBufferGetTimeBounds(&ring, nullptr, &end);
    return end;
}
// The left channel of a mix from one sample time on; waits until it is there.
inline std::vector<float> read(const HYAudioRingBuffer& ring, int64_t start, uint32_t frames) {
    const auto list = makeAudioBufferList(2, frames);
    EXPECT_TRUE(spinUntil([&] { return endOf(ring) >= start + frames; }, 10000));
    EXPECT_EQ(HYAudioRingBufferFetch(&ring, list.get(), frames, start), 0);
    const float* left = list->buffers[0].samples();
    return {left, left + frames};
}
// The largest step between neighbours.
inline float largestStep(const std::vector<float>& samples) {
    float largest = 0;
    for (size_t i = 1; i < samples.size(); ++i) largest = std::max(largest, std::abs(samples[i] - samples[i - 1]));
    return largest;
}
// A tone that has no larger steps than about 0.007.
inline float tone(int64_t sampleTime) {
    return 0.1f * float(std::sin(double(sampleTime % 48000) * 2 * M_PI * 500 / 48000));
}

} // namespace vela::testing
