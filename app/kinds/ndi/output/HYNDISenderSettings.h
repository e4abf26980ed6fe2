#pragma once

#include "app/core/outputs/HYWriterOutputDestinationSettings.h"
#include "libs/ndi/NDIReceiveSource.h"

namespace vela {

class HYNDISenderSettings;

// The source to which receivers turn when the sender is gone.
struct HYNDISenderFailsafeSource {
    static HYNDISenderFailsafeSource of(const Ref<NDIReceiveSource>& source) {
        return {source->name(), source->IPAddress(), source};
    }

    QString name, IPAddress;
    Ref<NDIReceiveSource> receiver; // null while it is not on the network

    bool operator==(const HYNDISenderFailsafeSource&) const = default;
};

// Called on the main thread.
class HYNDISenderSettingsDelegate {
public:
    virtual ~HYNDISenderSettingsDelegate() = default;
    virtual QString senderName() const = 0; // without the machine's
    virtual void failsafeSourceDidVanish(const QString& name, HYNDISenderSettings& settings) = 0;
};

// What an NDI output sends, and what its receivers make of it.
class HYNDISenderSettings : public HYWriterOutputDestinationSettings {
public:
    using HYWriterOutputDestinationSettings::HYWriterOutputDestinationSettings;
    using Failsafe = std::optional<HYNDISenderFailsafeSource>;
    void cleanup() override;

    Weak<HYNDISenderSettingsDelegate> delegate;

    enum VideoSizeType { SameAsSource = 0, HalfOfSource = 1, Custom = 2, SameAsProgram = 3, HalfOfProgram = 4 };
    Property<bool> sendYUVFormat{this, "sendYUVFormat"};
    Property<qint64> videoSizeType{this, "videoSizeType"}; // an unknown one counts as the first
    Property<quint64> videoSizeWidth{this, "videoSizeWidth"}, videoSizeHeight{this, "videoSizeHeight"};
    Property<unsigned> frameRateOption{this, "frameRateOption"}; // as the dispatcher takes it
    QSizeF targetVideoSize() const;                              // may be empty, or of any size

    Property<Failsafe> failsafeSource{this, "failsafeSource"};
    void chooseFailsafeSource(const Failsafe& source); // with undo
    // All that this computer has found. Only read.
    ListProperty<Ref<NDIReceiveSource>> availableSources{this, "availableSources"};
    // All but the output itself, by name.
    QList<Ref<NDIReceiveSource>> failsafeCandidates() const;

    // The output writes these.
    Property<unsigned> connections{this, "connections"};
    Property<bool> onProgram{this, "onProgram"}, onPreview{this, "onPreview"};

    bool ready() const override;
    Trouble missing() const override;
    QString summary() const override;
    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;
    void addOutputDestinationSettingsParameterDescriptions(QVariantList& descriptions) const override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;
    const Fields& fields() const override;

private:
    void updateAvailableSources();
    void sourceDidAppear(const Ref<NDIReceiveSource>& source);
    void sourceDidVanish(const Ref<NDIReceiveSource>& source);

    std::vector<Token> tokens_;
};

} // namespace vela
