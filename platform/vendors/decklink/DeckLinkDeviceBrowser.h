#pragma once

#include "platform/vendors/decklink/DeckLinkDevice.h"

namespace vela {

// Watches cards come and go. The driver does not tell, so it is asked each second. GStreamer's plug-in goes on to name
// those that were there when it was first asked. Safe from any thread.
class DeckLinkDeviceBrowser : public Object {
public:
    enum IODirection { Capture = 1, Playback = 2 };
    explicit DeckLinkDeviceBrowser(IODirection direction) : direction_(direction) {}
    // Of the cards that play out.
    static DeckLinkDeviceBrowser& sharedRecordBrowser();

    // Returns at once; those that are there are announced as new. A second call does nothing.
    void start();
    void stop();
    // Looks now, and waits for the driver.
    void refresh();

    QList<Ref<DeckLinkDevice>> connectedDevices() const;
    Ref<DeckLinkDevice> connectedDeviceWithIdentifier(int32_t identifier) const; // may be null

private:
    void scan();

    const IODirection direction_;
    const Queue queue_{QStringLiteral("DeckLinkDeviceBrowser")};
    mutable std::mutex mutex_; // for the next two
    Timer timer_;
    QList<Ref<DeckLinkDevice>> devices_;
};

// Posted by a browser on its queue, when its list has changed, with the device under the key.
inline const QString DeckLinkDeviceBrowserDidAddDeviceNotification =
    QStringLiteral("DeckLinkDeviceBrowserDidAddDeviceNotification");
inline const QString DeckLinkDeviceBrowserDidRemoveDeviceNotification =
    QStringLiteral("DeckLinkDeviceBrowserDidRemoveDeviceNotification");
inline const QString DeckLinkDeviceBrowserDeviceKey = QStringLiteral("DeckLinkDeviceBrowserDeviceKey");

struct Notification;
Ref<DeckLinkDevice> deckLinkDeviceOf(const Notification& notification);

} // namespace vela
