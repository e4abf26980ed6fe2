#include "app/kinds/ndi/NMMNDISettings.h"

#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"

namespace vela {

NMMNDISettings& NMMNDISettings::sharedSettings() {
    static const auto& settings = *new Ref<NMMNDISettings>(make<NMMNDISettings>());
    return *settings;
}

QVariantMap NMMNDISettings::defaultGroups() {
    return {{NMMNDISettingsPublicGroupIdentifier, QStringLiteral("The default NDI® public group")}};
}

void NMMNDISettings::setup() {
    configureWithUserDefaults();
    observeKeys(extraIPs);
    for (const Groups& groups : groups_) observeGroups(groups);
    tokens_.push_back(includeLocalSources.observe(this, [this](bool) {
        didChange(NMMNDISettingsIncludeLocalSourcesKey);
        writeUserDefaults();
    }));
}

void NMMNDISettings::configureWithUserDefaults() {
    const QVariantMap stored = UserDefaults::standard().value(HYUserDefaultsNMMNDISettingsKey).toMap();
    extraIPs = stored[NMMNDISettingsExtraIPsKey].toMap();
    for (const Groups& groups : groups_) {
        const QVariantMap names = stored[groups.names.name()].toMap();
        if (names.isEmpty()) continue;
        groups.names = names;
        groups.includesPublic = names.contains(NMMNDISettingsPublicGroupIdentifier);
    }
    includeLocalSources = boolValue(stored[NMMNDISettingsIncludeLocalSourcesKey]).value_or(true);
}

void NMMNDISettings::writeUserDefaults() const {
    UserDefaults::standard().setValue(HYUserDefaultsNMMNDISettingsKey,
                                      QVariantMap{{NMMNDISettingsExtraIPsKey, extraIPs()},
                                                  {NMMNDISettingsSendGroupsKey, sendGroups()},
                                                  {NMMNDISettingsReceiveGroupsKey, receiveGroups()},
                                                  {NMMNDISettingsIncludeLocalSourcesKey, includeLocalSources()}});
}

void NMMNDISettings::observeKeys(const Property<QVariantMap>& dictionary) {
    tokens_.push_back(
        observe(this, dictionary.name(), New | Old, [this, key = dictionary.name()](const Change& change) {
            if (change.oldValue.toMap().keys() != change.newValue.toMap().keys()) didChange(key);
            writeUserDefaults();
        }));
}

void NMMNDISettings::observeGroups(const Groups& groups) {
    observeKeys(groups.names);
    tokens_.push_back(groups.names.observe(this, [this, groups](const QVariantMap& names) {
        if (names.isEmpty()) Queue::main().async([self = refOf(this), groups] { groups.includesPublic = true; });
    }));
    tokens_.push_back(groups.includesPublic.observe(this, [this, groups](bool isIncluded) {
        const QString& name = NMMNDISettingsPublicGroupIdentifier;
        QVariantMap names = groups.names;
        const bool wasIncluded = names.contains(name);
        if (isIncluded)
            names.insert(name, QString(""));
        else if (names.remove(name) && names.isEmpty())
            return;
        groups.names = names;
        if (wasIncluded == isIncluded) didChange(groups.names.name());
    }));
}

void NMMNDISettings::didChange(const QString& key) const {
    NotificationCenter::shared().post(NMMNDISettingsDidChangeNotification, this,
                                      {{NMMNDISettingsDidChangeNotificationChangeKey, key}});
}

} // namespace vela
