#include "app/kinds/ndi/NMMNDISourceManager.h"

#include "app/core/sources/templates/UnavailableTemplates.h"
#include "app/kinds/devices/OfflineReasons.h"
#include "app/kinds/ndi/NMMNDISettings.h"
#include "libs/ndi/NDIInformation.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

QString whyAFeedIsOffline(const NMMCaptureDevice& device) {
    return device.modelIdentifier() == NDIModelIdentifier ? NDIInformation::unavailableReason() : QString();
}

const bool added = DeviceDiscoveries::shared().add<NMMNDISourceManager>("NMMNDISourceManager") &&
                   addUnavailableReason("HYNDIVideoDeviceSourceTemplate", NDIInformation::unavailableReason) &&
                   addOfflineReason(whyAFeedIsOffline);

constexpr Seconds searchTime(10); // in which a search has found all that is there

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
    sourceBrowser_ = NDISourceBrowser::create({.pollingInterval = Seconds(5),
                                               .extraIPs = addresses,
                                               .groups = settings.receiveGroups().keys(),
                                               .includeLocalSources = settings.includeLocalSources},
                                              weakOf(this));
    if (!ndiSources.isEmpty())
        clearing_ = Timer(Queue::main(), searchTime, [weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->removeWhatWasNotFound();
        });
}

void NMMNDISourceManager::removeWhatWasNotFound() {
    QList<NDISourceRecord> found;
    if (sourceBrowser_)
        for (const auto& source : sourceBrowser_->availableSources()) found.append(source->source());
    bool isComplete = true;
    for (const auto& device : ndiSources()) {
        if (found.contains(device->source->source())) continue;
        device->isReceiving() ? void(isComplete = false) : remove(device);
    }
    if (isComplete) clearing_.cancel();
}

// The browser makes other objects than the one before it did.
Ref<NMMNDISource> NMMNDISourceManager::sourceWithNDISource(const Ref<NDIReceiveSource>& source) const {
    const auto devices = ndiSources();
    const auto found =
        std::ranges::find_if(devices, [&](const auto& device) { return device->source->source() == source->source(); });
    return found == devices.end() ? nullptr : *found;
}

void NMMNDISourceManager::browserDidAddSource(NDISourceBrowser& browser, const Ref<NDIReceiveSource>& source) {
    if (&browser != sourceBrowser_.get() || sourceWithNDISource(source)) return;
    const auto device = make<NMMNDISource>(source);
    updateSource(*device, NMMMetadataListener::sharedListener().metadata());
    ndiSources.append(device);
    didAddCaptureDevice(device);
    post(NMMNDISourceManagerDidAddSourceNotification, device);
}

void NMMNDISourceManager::browserDidRemoveSource(NDISourceBrowser&, const Ref<NDIReceiveSource>& source) {
    if (const auto device = sourceWithNDISource(source)) remove(device);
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
