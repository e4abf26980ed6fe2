#pragma once

#include "app/kinds/devices/DeviceDiscovery.h"
#include "app/kinds/ndi/NMMMetadataListener.h"
#include "app/kinds/ndi/NMMNDISource.h"
#include "libs/ndi/NDISourceBrowser.h"

namespace vela {

// Brings the NDI sources of the network into the registry. One that sends to somebody here stays with its address for
// as long as it does, whatever the network's list says: there a namesake may take its place. That one is a device of
// its own, with its address in its identifier. Only one that is listed with another port was started anew, and counts.
// It works on the main thread.
class NMMNDISourceManager : public DeviceDiscovery,
                            public NDISourceBrowserDelegate,
                            public NMMMetadataListenerDelegate {
public:
    using DeviceDiscovery::DeviceDiscovery;

    // In the order in which they came. Only read.
    ListProperty<Ref<NMMNDISource>> ndiSources{this, "ndiSources"};

    void browserDidAddSource(NDISourceBrowser& browser, const Ref<NDIReceiveSource>& source) override;
    void browserDidRemoveSource(NDISourceBrowser& browser, const Ref<NDIReceiveSource>& source) override;
    void metadataListenerUpdatedMetadata(NMMMetadataListener&, const NMMMetadata& metadata) override;

protected:
    void setup() override;

private:
    void begin();
    void createNDISourceBrowser();
    void follow();
    void add(const Ref<NDIReceiveSource>& source, const QString& identifier);
    void remove(const Ref<NMMNDISource>& device);
    void post(const QString& notification, const Ref<NMMNDISource>& device) const;

    Ref<NDISourceBrowser> sourceBrowser_;
    QList<NDISourceRecord> seen_;     // by this browser
    double searchEnds_ = 0;           // until when it may yet find what it has not seen
    QMap<QString, double> newcomers_; // by address, since when they have been there beside one of their name
    Timer followTimer_;
    Token settingsToken_;
};

// Posted on the main thread, with the NMMNDISource under the key.
inline const QString NMMNDISourceManagerDidAddSourceNotification =
    QStringLiteral("NMMNDISourceManagerDidAddSourceNotification");
inline const QString NMMNDISourceManagerDidRemoveSourceNotification =
    QStringLiteral("NMMNDISourceManagerDidRemoveSourceNotification");
inline const QString NMMNDISourceManagerSourceKey = QStringLiteral("source");

} // namespace vela
