#include "app/kinds/ndi/NMMNDISourceManager.h"

#include "app/core/document/HYDocumentController.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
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

bool isExcluded(const NDIReceiveSource& source) {
    const QString name = source.name(), address = source.IPAddress();
    if (name.isEmpty() || address.isEmpty()) {
        velaLog(LogStreaming, 2,
                QStringLiteral("Warning: NDI source with name %1 and IP %2 could not be checked for validity.")
                    .arg(name, address));
        return false;
    }
    for (const auto& show : HYDocumentController::sharedDocumentController().documents()) {
        if (!NMMNDISettings::sharedSettings().isOutputOfShow(name, address, show->showController->showMetadata->title))
            continue;
        velaLog(LogStreaming, 3, QStringLiteral("Excluding NDI source with name %1 @%2.").arg(name, address));
        return true;
    }
    return false;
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
    addressToken_ = settings.localNetworkIPAddress.observe(this, [this](const auto&) { offerSourcesAgain(); });
    velaLog(LogSources, 3, NDIInformation::APIVersion());
}

void NMMNDISourceManager::createNDISourceBrowser() {
    for (const auto& device : ndiSources()) remove(device);
    if (sourceBrowser_) sourceBrowser_->stopAndCleanUp();
    const auto& settings = NMMNDISettings::sharedSettings();
    sourceBrowser_ = NDISourceBrowser::create({.pollingInterval = Seconds(5),
                                               .extraIPs = settings.extraIPs().keys(),
                                               .groups = settings.receiveGroups().keys(),
                                               .includeLocalSources = settings.includeLocalSources},
                                              weakOf(this));
}

void NMMNDISourceManager::offerSourcesAgain() {
    if (!sourceBrowser_) return;
    for (const auto& source : sourceBrowser_->availableSources()) browserDidAddSource(*sourceBrowser_, source);
}

Ref<NMMNDISource> NMMNDISourceManager::sourceWithNDISource(const Ref<NDIReceiveSource>& source) const {
    const auto devices = ndiSources();
    const auto found = std::ranges::find(devices, source, &NMMNDISource::source);
    return found == devices.end() ? nullptr : *found;
}

void NMMNDISourceManager::browserDidAddSource(NDISourceBrowser& browser, const Ref<NDIReceiveSource>& source) {
    auto& settings = NMMNDISettings::sharedSettings();
    const auto localAddress = settings.localNetworkIPAddress();
    if (&browser != sourceBrowser_.get() || !localAddress) return; // it is offered again when that is known
    if (localAddress->isEmpty()) settings.lookUpLocalAddress();
    if (sourceWithNDISource(source) || isExcluded(*source)) return;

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
