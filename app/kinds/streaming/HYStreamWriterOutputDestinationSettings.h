#pragma once

#include "app/core/outputs/HYWriterOutputDestinationSettings.h"
#include "app/kinds/streaming/services/HYStreamingService.h"

namespace vela {

// The settings of a stream output: the services that it can publish to, and which of them the user has chosen.
class HYStreamWriterOutputDestinationSettings : public HYWriterOutputDestinationSettings {
public:
    using HYWriterOutputDestinationSettings::HYWriterOutputDestinationSettings;
    void cleanup() override;

    ListProperty<Ref<HYStreamingService>> streamingServices{this, "streamingServices"}; // the custom server first
    // What the user's choice leads to: null while its account is absent. Assigning one is a choice.
    Property<Ref<HYStreamingService>> selectedStreamingService{this, "selectedStreamingService"};
    // After a change of the accounts.
    void updateStreamingServices();

    Property<bool> shouldSelectedStreamingServiceAutomaticallyReconnect{
        this, "shouldSelectedStreamingServiceAutomaticallyReconnect", true};
    Property<int> automaticReconnectionCounter{this,
                                               "automaticReconnectionCounter"};    // connections lost since the start
    Property<bool> startUpStreaming{this, "startUpStreaming"};                     // a connection is being made
    Property<bool> naggUserAboutStreamSharing{this, "naggUserAboutStreamSharing"}; // of an output that is new

    bool ready() const override;
    Trouble missing() const override;
    QString summary() const override;
    QList<Reach> reaches() const override;
    QList<Reach> otherReaches() const override;
    QStringList keyPathsAffecting(const QString& key) const override;

    QVariantMap dictionaryRepresentation() const override;
    QVariantMap privacySensitiveDictionaryRepresentation() const;
    // What was stored for accounts that this user doesn't have is kept, and taken up when one of them is added.
    void restoreWithDictionary(const QVariantMap& dictionary) override;

    static inline const QString APIKeyRTMPUrl = QStringLiteral("rtmpurl");
    static inline const QString APIKeyStreamingKey = QStringLiteral("streamingkey");
    static inline const QString APIKeyPublicURL = QStringLiteral("publicurl");
    // Server and key are masked. A mask that is written back changes nothing.
    QVariantMap apiRepresentation() const override;
    void updateWithApiRepresentation(const QVariantMap& attributes) override;
    static QString obfuscateWithString(const QString& text);

protected:
    void setup() override;
    const Fields& fields() const override;

private:
    using DictionaryOf = std::function<QVariantMap(const HYStreamingService&)>;
    QVariantMap dictionaryWith(const DictionaryOf& dictionaryOf, QVariantMap records) const;
    void selectionDidChange();
    // Gives them what was stored for their accounts, and looks for the chosen one.
    void restoreServices(const QList<Ref<HYStreamingService>>& services);
    bool hasRecord(const HYStreamingService& service) const;
    // The show names its user, and knows no account that is here. It may have known one that was.
    void noteNamed(HYStreamingService& service, const QString& accountID = {}) const;

    Token selectionToken_;
    QVariantMap absentRecords_;            // what was stored for accounts that this user doesn't have
    QString choice_;                       // the UUID of the chosen service, also while its account is absent
    QMap<QString, QVariantMap> untouched_; // the services that came without a record, as they were then, by UUID
};

} // namespace vela
