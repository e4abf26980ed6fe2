#pragma once

#include "app/kinds/writers/encoders/HYStreamContextProvider.h"

#include <QUrl>

namespace vela {

// Where one streaming service publishes. Its dictionaries hold neither key nor password: the service seals those.
class HYStreamRTMPSettings : public HYStreamContextProvider {
public:
    // The server's addresses, null until they are set.
    Property<QString> ingestServerUrlString{this, "ingestServerUrlString", {}, &HYStreamRTMPSettings::serverDidChange};
    Property<QString> broadcastServerUrlString{
        this, "broadcastServerUrlString", {}, &HYStreamRTMPSettings::broadcastServerDidChange}; // where viewers watch
    Property<bool> broadcastServerUrlSubmitted{this, "broadcastServerUrlSubmitted"};
    Property<QString> streamKey{this, "streamKey", ""}; // "%i" in it stands for the video data rate
    Property<QString> username{this, "username", ""};
    Property<QString> password{this, "password", "", &HYStreamRTMPSettings::serverDidChange};
    Property<bool> showPassword{this, "showPassword"};

    bool areFullSettingsProvided() const; // nobody calls it yet
    bool areRequiredSettingsProvided() const { return !ingestServerUrlString().isNull(); }
    // With key, user and password in it, so never for a log. Empty when there is none. The rate is in kbit/s.
    QUrl createRTMPUrlWithVideoDataRateValue(int64_t videoDataRate) const;
    // The ingest URL without password and query and, when the key stands in it, without that.
    QString ingestServerWithoutSecrets() const;
    bool hasSecretInServer() const { return ingestServerWithoutSecrets() != ingestServerUrlString(); }

    // For a service that registers the undo of these properties itself.
    void leaveUndoToOwner(const QStringList& keyPaths);
    bool isPropertyUndoable(const QString& keyPath) const { return !undoneByOwner_.contains(keyPath); }

    QVariantMap dictionaryRepresentation() const override;
    QVariantMap privacySensitiveDictionaryRepresentation() const override;
    // Takes the key that an older show has in it.
    void restoreWithDictionary(const QVariantMap& dictionary) override;
    void restorePropertyValuesToDefaultValues() override;

protected:
    void setup() override { leaveUndoToOwner({}); }
    const Fields& fields() const override { return undoneHere_; }

private:
    static const Fields& texts();
    void serverDidChange();
    void broadcastServerDidChange() { broadcastServerUrlSubmitted = false; }

    QStringList undoneByOwner_;
    Fields undoneHere_;
};

// Posted without a sender when an ingest URL or a password was set.
inline const QString HYStreamingSettingsServerHasChangedNotification =
    QStringLiteral("HYStreamingSettingsServerHasChangedNotification");

// An address as users type it: one without a scheme is RTMP.
QUrl streamServerUrl(const QString& text);

} // namespace vela
