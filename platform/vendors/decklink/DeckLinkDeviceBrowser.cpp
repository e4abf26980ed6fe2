#include "platform/vendors/decklink/DeckLinkDeviceBrowser.h"

#include "platform/object/NotificationCenter.h"

namespace vela {

DeckLinkDeviceBrowser& DeckLinkDeviceBrowser::sharedRecordBrowser() {
    static const auto* shared = new Ref<DeckLinkDeviceBrowser>(make<DeckLinkDeviceBrowser>(Playback));
    return **shared;
}

void DeckLinkDeviceBrowser::start() {
    const auto look = [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->scan();
    };
    std::lock_guard lock(mutex_);
    if (!timer_.isActive()) timer_ = Timer(queue_, Seconds(1), look, Seconds(0));
}

void DeckLinkDeviceBrowser::stop() {
    std::lock_guard lock(mutex_);
    timer_.cancel();
}

void DeckLinkDeviceBrowser::refresh() {
    queue_.sync([this] { scan(); });
}

QList<Ref<DeckLinkDevice>> DeckLinkDeviceBrowser::connectedDevices() const {
    std::lock_guard lock(mutex_);
    return devices_;
}

Ref<DeckLinkDevice> DeckLinkDeviceBrowser::connectedDeviceWithIdentifier(int32_t identifier) const {
    for (const auto& device : connectedDevices())
        if (device->identifier == identifier) return device;
    return nullptr;
}

void DeckLinkDeviceBrowser::scan() {
    const auto driver = DeckLinkDriver::shared();
    auto present = driver ? driver->devices() : QList<Ref<DeckLinkDevice>>();
    present.removeIf([this](const auto& device) {
        const DeckLinkCard& card = device->card;
        return (direction_ == Capture ? card.captureVideoFormatDescriptions : card.playbackVideoFormatDescriptions)
            .isEmpty();
    });
    std::unique_lock lock(mutex_);
    const auto before = std::exchange(devices_, present);
    lock.unlock();

    const auto announce = [this](const QString& name, const auto& these, const auto& butNot) {
        for (const auto& device : these)
            if (!butNot.contains(device))
                NotificationCenter::shared().post(name, this, {{DeckLinkDeviceBrowserDeviceKey, toVariant(device)}});
    };
    announce(DeckLinkDeviceBrowserDidRemoveDeviceNotification, before, present);
    announce(DeckLinkDeviceBrowserDidAddDeviceNotification, present, before);
}

Ref<DeckLinkDevice> deckLinkDeviceOf(const Notification& notification) {
    return fromVariant<Ref<DeckLinkDevice>>(notification.userInfo.value(DeckLinkDeviceBrowserDeviceKey))
        .value_or(nullptr);
}

} // namespace vela
