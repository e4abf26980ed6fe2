#include "app/kinds/ndi/NMMNDISourceManager.h"

#include "app/core/sources/HYSource.h"
#include "app/core/sources/templates/UnavailableTemplates.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/devices/OfflineReasons.h"
#include "app/kinds/devices/OwnFeeds.h"
#include "app/kinds/ndi/NMMNDISettings.h"
#include "libs/ndi/NDIInformation.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

QString whyAFeedIsOffline(const NMMCaptureDevice& device) {
    return device.modelIdentifier() == NDIModelIdentifier ? NDIInformation::unavailableReason() : QString();
}

const bool added = DeviceDiscoveries::shared().add<NMMNDISourceManager>("NMMNDISourceManager") &&
                   addUnavailableReason("HYNDIVideoDeviceSourceTemplate", NDIInformation::unavailableReason) &&
                   addOfflineReason(whyAFeedIsOffline);

constexpr double searchTime = 10; // s in which a search has found all that is there
constexpr double doubtTime = 10;  // s after which a source that had to move is missed where it was

QString nameWithHost(const NDIReceiveSource& source) {
    return source.name() + " @" + hostOfNDIAddress(source.IPAddress());
}

// What another of two senders with one name is called. Shows know one that has moved by the address that it had.
QString identifierOfTwin(const NDIReceiveSource& source) {
    for (const auto& device : HYDeviceManager::sharedDeviceManager().videoDevices())
        if (const QString known = device->deviceIdentifier();
            !device->connected() && known.startsWith(source.name() + " @"))
            return known;
    return nameWithHost(source);
}

// Whether a show sends this, and misses one of that name from another computer. Where computers have one name, too,
// their outputs get numbers in the order in which they begin, which is another one the next day.
bool isMistakenForMissed(const NMMNDISource& device, const QString& identifier) {
    const auto missed = HYDeviceManager::sharedDeviceManager().deviceWithIdentifier(identifier);
    const auto host = [](const QString& title) { return hostOfNDIAddress(title.section(" @", -1)); };
    if (!missed || missed->connected() || host(missed->name()) == host(device.displayName())) return false;
    return std::ranges::any_of(missed->choosers(),
                               [&](const auto& source) { return isOwnFeed(device, source->show().get()); });
}

// No computer has two senders of one name: if they differ by their port alone, one was started anew.
bool isSameSender(const NDISourceRecord& one, const NDISourceRecord& other) {
    return one.name == other.name && hostOfNDIAddress(one.address) == hostOfNDIAddress(other.address);
}

void updateSource(const NMMNDISource& device, const NMMMetadata& metadata) {
    device.source->setMetadata(NMMMetadataConverter::updateNDIMetadata(*device.source->metadata(), metadata));
}

} // namespace

void NMMNDISourceManager::setup() {
    Queue::main().async([weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->begin();
    });
}

void NMMNDISourceManager::begin() {
    auto& settings = NMMNDISettings::sharedSettings();
    NMMMetadataListener::sharedListener().setDelegate(weakOf(this));
    createNDISourceBrowser();
    settingsToken_ = NotificationCenter::shared().observe(
        this, NMMNDISettingsDidChangeNotification, &settings, [this](Notification& notice) {
            if (notice.userInfo.value(NMMNDISettingsDidChangeNotificationChangeKey) != NMMNDISettingsSendGroupsKey)
                createNDISourceBrowser();
        });
    velaLog(LogSources, 3, NDIInformation::APIVersion());
}

void NMMNDISourceManager::createNDISourceBrowser() {
    if (sourceBrowser_) sourceBrowser_->stopAndCleanUp();
    const auto& settings = NMMNDISettings::sharedSettings();
    QStringList addresses = settings.extraIPs().keys();
    addresses.removeIf([](const QString& each) { return each.startsWith(NMMNDISettingsPlaceholderAddress); });
    sourceBrowser_ = NDISourceBrowser::create({.extraIPs = addresses,
                                               .groups = settings.receiveGroups().keys(),
                                               .includeLocalSources = settings.includeLocalSources},
                                              weakOf(this));
    seen_.clear();
    searchEnds_ = hostSeconds() + searchTime;
    follow();
}

void NMMNDISourceManager::browserDidAddSource(NDISourceBrowser& browser, const Ref<NDIReceiveSource>& source) {
    if (&browser != sourceBrowser_.get()) return;
    seen_.append(source->source());
    follow();
}

void NMMNDISourceManager::browserDidRemoveSource(NDISourceBrowser& browser, const Ref<NDIReceiveSource>&) {
    if (&browser == sourceBrowser_.get()) follow();
}

// The browser makes other objects than the one before it did, so records are compared.
void NMMNDISourceManager::follow() {
    const auto found = sourceBrowser_ ? sourceBrowser_->availableSources() : QList<Ref<NDIReceiveSource>>();
    const auto isOf = [](const NDISourceRecord& record) {
        return [&record](const auto& each) { return each->source() == record; };
    };
    const double now = hostSeconds();
    bool isSettled = true;
    for (const auto& device : ndiSources()) {
        const NDISourceRecord& record = device->source->source();
        if (std::ranges::any_of(found, isOf(record))) continue;
        isSettled = false;
        const bool isGone = now > searchEnds_ || seen_.contains(record);
        // What comes meanwhile is its failsafe source, or has got its former port.
        const bool isBack =
            std::ranges::any_of(found, [&](const auto& each) { return isSameSender(each->source(), record); });
        if (isGone && (isBack || !(device->source->isWanted() && device->source->connected()))) remove(device);
    }
    for (const auto& source : found) {
        const auto known = ndiSources();
        if (std::ranges::any_of(known, isOf(source->source()), &NMMNDISource::source)) continue;
        const QString name = source->name(), nameOfTwo = nameWithHost(*source);
        const auto namesake = std::ranges::find(known, name, [](const auto& each) { return each->deviceIdentifier(); });
        const bool wasOneOfTwo = HYDeviceManager::sharedDeviceManager().deviceWithIdentifier(nameOfTwo) != nullptr;
        if (namesake == known.end() || wasOneOfTwo) {
            add(source, wasOneOfTwo ? nameOfTwo : name);
            continue;
        }
        // Either there are two, or the one that is known has just moved and will be missed soon.
        const bool isListed = std::ranges::any_of(found, isOf((*namesake)->source->source()));
        const double since = newcomers_.value(source->IPAddress(), now);
        if (isListed || now > since + doubtTime) {
            add(source, identifierOfTwin(*source));
        } else {
            newcomers_.insert(source->IPAddress(), since);
            isSettled = false;
        }
    }
    if (isSettled) {
        newcomers_.clear();
        followTimer_.cancel();
    } else if (!followTimer_.isActive()) {
        followTimer_ = Timer(Queue::main(), Seconds(1), [weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->follow();
        });
    }
}

void NMMNDISourceManager::add(const Ref<NDIReceiveSource>& source, const QString& identifier) {
    const auto device = make<NMMNDISource>(source);
    device->deviceIdentifier = isMistakenForMissed(*device, identifier) ? nameWithHost(*source) : identifier;
    updateSource(*device, NMMMetadataListener::sharedListener().metadata());
    ndiSources.append(device);
    didAddCaptureDevice(device);
    post(NMMNDISourceManagerDidAddSourceNotification, device);
}

void NMMNDISourceManager::remove(const Ref<NMMNDISource>& device) {
    ndiSources.removeOne(device);
    didRemoveCaptureDevice(device);
    post(NMMNDISourceManagerDidRemoveSourceNotification, device);
}

void NMMNDISourceManager::post(const QString& notification, const Ref<NMMNDISource>& device) const {
    NotificationCenter::shared().post(notification, this, {{NMMNDISourceManagerSourceKey, toVariant(device)}});
}

void NMMNDISourceManager::metadataListenerUpdatedMetadata(NMMMetadataListener&, const NMMMetadata& metadata) {
    for (const auto& device : ndiSources()) updateSource(*device, metadata);
}

} // namespace vela
