#pragma once

#include "app/base/shell/events/Troubles.h"
#include "app/core/show/Reach.h"
#include "app/kinds/streaming/HYStreamRTMPSettings.h"
#include "app/kinds/writers/encoders/HYAVEncoderSettings.h"
#include "platform/data/SealedTexts.h"

namespace vela {

class NMAccount;

// The base of what a stream output can publish to: a server of the user's, or an account at a platform. Made and
// restored by the thread that reads the show, from then on changed on the main thread, also after a web request.
//
// A platform's service adds itself with `addStreamingServiceKind`. Overrides of what is not pure call the base.
class HYStreamingService : public Object, public HYPersistableProtocol {
public:
    // Without an account it stands for a platform that the user has yet to sign in to.
    explicit HYStreamingService(Ref<NMAccount> account = nullptr);
    virtual void cleanup();

    // ---- Who it is

    const Ref<NMAccount> account; // of the class that belongs to the provider of its kind
    virtual QString name() const = 0;
    virtual QString identifier() const = 0; // under which it is saved
    virtual QString sortKey() const = 0;
    virtual bool enabled() const; // while somebody is signed in to its platform
    bool removeable() const { return false; }
    QString streamingServiceAccountName() const;
    bool hasNamesake() const;                         // another account of the platform has a user of that name
    Property<QString> uuidString{this, "uuidString"}; // among the services of its output; copies have the same
    // In its dictionary; the others have the UUID of the account, and the platform's own identifier for its user.
    static inline const QString uuidKey = QStringLiteral("streamServiceUUID"),
                                accountUUIDKey = QStringLiteral("accountUUID"),
                                accountUserKey = QStringLiteral("accountUser"),
                                accountIsNamedKey = QStringLiteral("accountIsNamed");
    // A show has brought it along, and knows no more of the account than its user's name, as anybody may.
    bool isAccountNamed = false;

    // ---- Settings. Both objects stay the same for good.

    Property<Ref<HYStreamRTMPSettings>> streamRTMPSettings{this, "streamRTMPSettings", make<HYStreamRTMPSettings>()};
    Property<Ref<HYAVEncoderSettings>> streamAdvancedSettings{this, "streamAdvancedSettings",
                                                              make<HYAVEncoderSettings>()};
    Property<bool> submitPublicURL{this, "submitPublicURL"}; // the user lets the maker know where to watch
    Property<bool> publicURLHasBeenSubmitted{this, "publicURLHasBeenSubmitted"};
    // Gives both the context of the output's settings; null takes it away.
    void setDelegate(const HYOutputDestinationContextProvider* delegate);

    // Has key and password in it, sealed.
    QVariantMap dictionaryRepresentation() const override;
    QVariantMap privacySensitiveDictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;
    // Why key and password could not be read; empty when there are none, and once others are set.
    Property<Error> missingSecrets{this, "missingSecrets"};
    // For a server that takes the place of another and must not get what belongs to that: what is still locked goes,
    // and comes back with the other one by undo.
    void dropLockedSecrets();
    // Where it would publish, as its settings are now; harmless when the account's own platform says so.
    virtual QList<Reach> reaches() const { return {}; }

    // ---- For the output

    // Observed by this name: a service names what it follows in `keyPathsAffecting`.
    virtual bool readyForStreaming() const = 0;
    // Whether only its platform has yet to answer, as before there is a network. It is asked again by itself.
    virtual bool awaitsAnswer() const { return false; }
    // What the user has yet to do for it, or should do. Observed in the same way.
    virtual Trouble missing() const;
    QStringList keyPathsAffecting(const QString& key) const override;
    // Fills the RTMP settings before each connection. The handlers of both are called once, on any thread.
    virtual void prepareForStreamingAutomaticReconnect(bool isReconnect, std::function<void(const Error&)> done) = 0;
    // The last call for each start has no reconnect pending, also when the stream never came about.
    virtual void endStreamWithPendingReconnect(bool isReconnectPending, std::function<void(const Error&)> done) = 0;
    Property<bool> streaming{this, "streaming"}; // from the first connection to the end, through all reconnects
    // Set before the last end of a stream that the user has stopped at this computer, who can be asked then.
    bool isStoppedByUser = false;
    // The title of the broadcast that is open at the platform while nobody streams to it. Empty without one.
    Property<QString> openBroadcast{this, "openBroadcast"};
    // Asks the user whether it is over, and ends it for everybody, for good.
    virtual void endOpenBroadcast() {}

    // ---- For the services of platforms. From any thread.

    Property<int> loadingCount{this, "loadingCount"}; // web requests on their way
    Computed<bool> loading{this, "loading", {"loadingCount"}, [this] { return loadingCount() > 0; }};
    void startLoading() { countLoading(+1); }
    void stopLoading() { countLoading(-1); }
    // Alerts that do not block the show's window. The first offers the accounts.
    static void showAlertWith(const QString& message);
    static void showAlertWith(const QString& message, const QString& description);
    static void showAlertForError(const Error& error);
    QString uniqueStreamingIdentifierWithAccount() const; // empty without a user name
    QString defaultStreamTitle() const;
    static QString ensureRTMPS(const QString& url);

    bool hasKey(const QString& key) const override;
    QVariant valueForUndefinedKey(const QString& key) const override;

protected:
    // For what goes to the account alone: harmless unless a stranger may have thought of it.
    QList<Reach> reachesOfAccount() const;
    // Whether server, key and password are what the user typed, and not what a platform names for each stream.
    virtual bool isSetByUser() const { return true; }
    // Tells apart all that it could publish to, by key and user name, too. The secrets count as they are sealed: so
    // none can be guessed, and it is the same while they are locked.
    QString addressDigest() const;

private:
    QVariantMap secrets() const;
    QString serverWithoutSecrets() const;
    void openSecrets(const QString& sealed);
    void followMissingSecrets();
    void openLockedSecrets();
    void exchangeSecrets(const SealedTexts& sealed, const QString& server);
    void countLoading(int change);

    SealedTexts sealedSecrets_;
    QString storedServer_; // without secrets
    std::vector<Token> secretsTokens_;
};

} // namespace vela
