#pragma once

#include "platform/object/Property.h"

namespace vela {

// Where the application looks for NDI sources, and in which groups it sends. Changed on the main thread, read on any.
// It is kept among the user's defaults.
class NMMNDISettings : public Object {
public:
    static NMMNDISettings& sharedSettings();
    static QVariantMap defaultGroups();

    // Addresses and names, each with the user's description. Groups that become empty get the public one back.
    Property<QVariantMap> extraIPs{this, "extraIPs"};
    Property<QVariantMap> receiveGroups{this, "receiveGroups", defaultGroups()};
    Property<QVariantMap> sendGroups{this, "sendGroups", defaultGroups()};
    Property<bool> includeLocalSources{this, "includeLocalSources", true};
    // The switches add the public group, and remove it unless it is the only one.
    Property<bool> includePublicReceiveGroup{this, "includePublicReceiveGroup", true};
    Property<bool> includePublicSendGroup{this, "includePublicSendGroup", true};

protected:
    void setup() override;

private:
    struct Groups {
        Property<QVariantMap>& names;
        Property<bool>& includesPublic;
    };

    void configureWithUserDefaults();
    void writeUserDefaults() const;
    void observeKeys(const Property<QVariantMap>& dictionary);
    void observeGroups(const Groups& groups);
    void didChange(const QString& key) const;

    const Groups groups_[2] = {{sendGroups, includePublicSendGroup}, {receiveGroups, includePublicReceiveGroup}};
    std::vector<Token> tokens_;
};

// An address without its port.
inline QString hostOfNDIAddress(const QString& address) {
    return address.section(':', 0, 0);
}

// Begins the addresses that stand in the list until the user has typed the real ones. Nothing is searched there.
inline const QString NMMNDISettingsPlaceholderAddress = QStringLiteral("123.123.123.");
inline const QString NMMNDISettingsPublicGroupIdentifier = QStringLiteral("public");
inline const QString HYUserDefaultsNMMNDISettingsKey = QStringLiteral("HYUserDefaultsNMMNDISettings");

// Posted by the settings, with one of the four keys. Of another description nobody is told.
inline const QString NMMNDISettingsDidChangeNotification = QStringLiteral("NMMNDISettingsDidChangeNotification");
inline const QString NMMNDISettingsDidChangeNotificationChangeKey = QStringLiteral("change");
inline const QString NMMNDISettingsExtraIPsKey = QStringLiteral("extraIPs");
inline const QString NMMNDISettingsSendGroupsKey = QStringLiteral("sendGroups");
inline const QString NMMNDISettingsReceiveGroupsKey = QStringLiteral("receiveGroups");
inline const QString NMMNDISettingsIncludeLocalSourcesKey = QStringLiteral("includeLocalSources");

} // namespace vela
