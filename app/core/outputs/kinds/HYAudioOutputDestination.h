#pragma once

#include "app/core/outputs/HYWriterOutputDestination.h"

namespace vela {

class AudioOutput;

class HYAudioOutputDestinationSettings : public HYWriterOutputDestinationSettings {
public:
    using HYWriterOutputDestinationSettings::HYWriterOutputDestinationSettings;

    Property<QString> deviceUID{this, "deviceUID"}; // empty: the system's default device
    // Numbered from 0. While one is -1, the device's own pair plays.
    Property<int> leftChannel{this, "leftChannel", -1}, rightChannel{this, "rightChannel", -1};
    Property<double> volume{this, "volume", 1.0}; // on its channels, to 1
    // What that means now, or a placeholder while it is not there; null without any. Only read.
    Property<Ref<AudioOutput>> outputDevice{this, "outputDevice"};
    void lookUpDevice();
    // An output that plays waits for the device that it has, also when the system's default is another one by now.
    std::atomic<bool> keepsDevice = false;
    QList<int> channelMap() const;
    // A start waits for a device that was chosen and is not there.
    bool lacksOnlyDevice() const;

    void cleanup() override;
    bool ready() const override;
    Trouble missing() const override;
    QString summary() const override;
    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;
    const Fields& fields() const override;

private:
    void devicesDidChange();
    void findDevice(const QString& uid);
    std::vector<Token> tokens_;
};

// Plays a mix on a sound device. While it runs it follows its settings, and when the device goes away, or was not there
// yet, it stays live and plays as soon as that is there.
class HYAudioOutputDestination : public HYWriterOutputDestination {
public:
    using HYWriterOutputDestination::HYWriterOutputDestination;

    bool isVideoContentProducer() const override { return false; }
    QString errorRecoveryMessage() const override;
    bool canBegin() const override;

protected:
    bool mayRun() override;
    void beginRun(bool goesOn, const Done& begun) override;
    void endRun(const Error& reason, bool goesOn, const Done& ended) override;
    Details detailsOfRun() const override { return Details::Settings; }
    Ref<HYOutputDestinationSettings> makeSettings() override;

private:
    struct Route {
        Ref<AudioOutput> device;
        uint32_t mix;
        QList<int> channelMap;
        bool operator==(const Route&) const = default;
    };

    Ref<HYAudioOutputDestinationSettings> ownSettings() const;
    Result<void> connect();
    void disconnect();
    void followChanges();
    void applyVolume(AudioOutput& device) const;
    void keepPlaying();
    void offerDefaultDevice(Trouble& trouble);

    // The main thread's.
    std::optional<Route> route_;
    QList<int> ownChannels_; // of the device, which no other output plays on
    std::vector<Token> runTokens_;
    Timer retryTimer_;
};

} // namespace vela
