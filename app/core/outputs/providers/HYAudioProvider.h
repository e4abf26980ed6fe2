#pragma once

#include "app/core/audio/mixes/HYAudioMixConfiguration.h"

namespace vela {

class HYSource;
class Show;

struct HYAudioProviderSettingsKeys {
    static inline const QString selectedAudioMix = QStringLiteral("selectedAudioMix");
    static inline const QString audioMixType = QStringLiteral("audioMixType");
    static inline const QString audioSourceIdentifierKey = QStringLiteral("audioSourceIdentifier");
};

// Which sound one consumer takes: a mix of the show, a mix-minus of its own, or one source alone through a mix that is
// made for it. Changed on the main thread, read on any.
class HYAudioProvider : public Object {
public:
    // The program mix is chosen at first, or the mix-minus.
    explicit HYAudioProvider(const Ref<Show>& document, const Ref<HYAudioMixConfiguration>& mixMinus = nullptr);

    // The choice, only to be read. When the mix is deleted, the first choice takes its place.
    Property<uint32_t> audioMix{this, "audioMix"};
    Property<Ref<HYAudioMixConfiguration>> mixConfiguration{this, "mixConfiguration"}; // null for "None"
    Property<QString> audioSourceIdentifier{this, "audioSourceIdentifier"};
    // The bus to play. Safe on real-time threads.
    uint32_t playedMix() const { return playedMix_; }
    Computed<bool> hasAudio{this, "hasAudio", {"audioMix", "audioSourceIdentifier"}, [this] {
                                return audioMix() != HYAudioNoMix || !audioSourceIdentifier().isEmpty();
                            }};
    bool isSoloSource() const;
    Ref<HYAudioGraph> audioEngine() const;
    const Ref<HYAudioMixConfiguration> mixMinus;

    void selectAudioMix(uint32_t mix);
    // With a source that is not there, or has no sound, the mix stays as it is.
    void selectSoloSource(const QString& identifier);
    // A consumer that goes calls this.
    void uninstallSoloAudioMixConfiguration();
    // For the user's choices: what `change` chooses can be undone.
    void changeWithUndo(const std::function<void()>& change);
    Ref<Show> document() const { return document_.lock(); }
    // For the chooser.
    static bool isOfferedAlone(const HYSource& source);
    bool allowsDeletion(uint32_t mix) const;
    // Whether the output of any provider has chosen it.
    static bool isInUse(const HYAudioMixConfiguration& mix);

    // While it is started, a source that is played alone has the tally of the program.
    void startAudioProvider();
    void stopAudioProvider();

    QVariantMap dictionaryRepresentation() const;
    void restoreWithDictionary(const QVariantMap& record);

protected:
    void setup() override;

private:
    void choose(uint32_t mix);
    uint32_t firstChoice() const { return mixMinus ? mixMinus->mixID() : 0; }
    void mixWasDeleted();
    void restoreOlderRecord(const QVariantMap& record);
    void updateTally();

    const Weak<Show> document_;
    std::atomic<uint32_t> playedMix_ = HYAudioNoMix;
    Property<Ref<HYAudioMixConfiguration>> soloAudioMixConfiguration_{this, "soloAudioMixConfiguration"};
    Weak<HYSource> soloSource_;
    bool isActivated_ = false;
    Token mixToken_;
};

} // namespace vela
