#pragma once

#include "app/core/audio/mixes/HYAudioMixConfiguration.h"

namespace vela {

class AudibleSource;
class HYSource;
class Show;

struct HYAudioProviderSettingsKeys {
    static inline const QString selectedAudioMix = QStringLiteral("selectedAudioMix");
    static inline const QString audioMixType = QStringLiteral("audioMixType");
    static inline const QString audioSourceIdentifierKey = QStringLiteral("audioSourceIdentifier");
};

// Which sound one consumer takes: a mix of the show, a mix-minus of its own, or one source alone through a mix that is
// made for it. The choice is a record that only a hand, undo or a file sets. It is stored as it was given; what it
// means is looked up. Changed on the main thread, read on any.
class HYAudioProvider : public Object {
public:
    // At first it is the program mix, or the mix-minus. That one also plays while what was chosen is missing.
    explicit HYAudioProvider(const Ref<Show>& document, const Ref<HYAudioMixConfiguration>& mixMinus = nullptr);

    void selectAudioMix(uint32_t mix);
    void selectUsualMix() { selectAudioMix(mixMinus ? mixMinus->mixID() : 0); }
    void selectSoloSource(const QString& identifier);
    // For the user's choices: what `change` chooses can be undone.
    void changeWithUndo(const std::function<void()>& change);
    // Set by an owner that undo may make anew, with another provider: registers a step that changes the present one.
    std::function<void(const std::function<void(HYAudioProvider&)>& takeBack)> registersUndo;
    QVariantMap dictionaryRepresentation() const { return choice_; }
    void restoreWithDictionary(const QVariantMap& record);
    Computed<QString> audioSourceIdentifier{
        this, "audioSourceIdentifier", {"choice"}, [this] { return chosenSource(); }};
    Computed<bool> hasAudio{this, "hasAudio", {"choice"}, [this] { return !isNone(); }};

    // What the choice means now; only read. The bus is safe on real-time threads.
    Property<uint32_t> audioMix{this, "audioMix", HYAudioNoMix};
    uint32_t playedMix() const { return audioMix; }
    Property<Ref<HYAudioMixConfiguration>> mixConfiguration{this, "mixConfiguration"}; // null for "None"
    // The chosen mix or source is not there.
    bool isMissing() const;
    Ref<HYAudioGraph> audioEngine() const;
    const Ref<HYAudioMixConfiguration> mixMinus;

    // A consumer that goes lets go of mix and source. It keeps its choice, and looks it up when it comes back.
    void cleanUp();
    void lookUp();
    Ref<Show> document() const { return document_.lock(); }
    // For the chooser.
    static bool isOfferedAlone(const HYSource& source);
    bool allowsDeletion(uint32_t mix) const;
    // Those that play it.
    static QList<Ref<HYAudioProvider>> usersOf(const HYAudioMixConfiguration& mix);

    // While it is started, a source that is played alone has the tally of the program.
    void startAudioProvider();
    void stopAudioProvider();

protected:
    void setup() override;

private:
    bool isNone() const;
    QString chosenSource() const;
    Ref<AudibleSource> sourceToPlayAlone() const; // null while it is missing
    Ref<HYAudioMixConfiguration> chosenMix() const;
    void play(const Ref<AudibleSource>& source, const Ref<HYAudioMixConfiguration>& otherwise);
    Ref<HYAudioMixConfiguration> makeMixFor(const Ref<AudibleSource>& source);
    void follow(const Ref<HYAudioMixConfiguration>& mix);
    void mixWasDeleted();
    void updateTally();

    Property<QVariantMap> choice_{this, "choice", {}, &HYAudioProvider::lookUp};
    const Weak<Show> document_;
    Ref<HYAudioMixConfiguration> soloMix_; // while a source is played alone, as the next
    Weak<AudibleSource> soloSource_;
    bool isActivated_ = false;
    Token mixToken_, sourcesToken_;
};

} // namespace vela
