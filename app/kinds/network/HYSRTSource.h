#pragma once

#include "app/kinds/network/NetworkSource.h"
#include "platform/data/SealedTexts.h"

namespace vela {

// Receives an MPEG transport stream over SRT: it calls the sender, or listens for it.
class HYSRTSource : public NetworkSource {
public:
    using NetworkSource::NetworkSource;
    enum Mode { Caller = 0, Listener = 1 };

    Property<int> srtConnectionMode{this, "srtConnectionMode", Caller};
    Property<QString> srtHost{this, "srtHost"}, srtStreamID{this, "srtStreamID"};
    Property<int> srtPort{this, "srtPort", 9000}, srtLatency{this, "srtLatency", 120}; // ms
    Property<QString> passphrase{this, "passphrase"};                                  // sealed in the show
    Computed<bool> isCaller{
        this, "isCaller", {"srtConnectionMode"}, [this] { return srtConnectionMode() != Listener; }};
    static const Fields fields;

    // What the other end is given: a listener's names this machine.
    QString url() const;
    QString summaryLine() const override;
    MediaTime expectedFrameRate() const override { return {1, 30}; }
    QStringList availableActions() const override;
    Result<void> performAction(const QString& action) override;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    Result<void> validateValueForKey(const QString& key, QVariant& value) override;
    QVariantMap dictionaryRepresentation() const override;

protected:
    void setup() override;
    Reach reach() const override;
    Result<Attempt> attempt() const override;
    QStringList connectionKeys() const override;

private:
    // Answers the host. Of a whole address it sets all that stands there.
    QString takeAddress(const QString& typed);
    void openPassphrase(const QString& sealed);

    SealedTexts sealedPassphrase_;
};

} // namespace vela
