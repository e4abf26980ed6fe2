#pragma once

#include "app/kinds/devices/DeviceDiscovery.h"
#include "app/kinds/ndi/NMMMetadataListener.h"
#include "app/kinds/ndi/NMMNDISource.h"
#include "libs/ndi/NDISourceBrowser.h"

namespace vela {

// Brings the NDI sources of the network into the registry. When the user changes where to look, those stay that are
// found there or in use. It works on the main thread.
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
    void removeWhatWasNotFound();
    Ref<NMMNDISource> sourceWithNDISource(const Ref<NDIReceiveSource>& source) const;
    void remove(const Ref<NMMNDISource>& device);
    void post(const QString& notification, const Ref<NMMNDISource>& device) const;

    Ref<NDISourceBrowser> sourceBrowser_;
    Timer clearing_; // after a change, until all that is left has been found
    Token settingsToken_;
};

// Posted on the main thread, with the NMMNDISource under the key.
inline const QString NMMNDISourceManagerDidAddSourceNotification =
    QStringLiteral("NMMNDISourceManagerDidAddSourceNotification");
inline const QString NMMNDISourceManagerDidRemoveSourceNotification =
    QStringLiteral("NMMNDISourceManagerDidRemoveSourceNotification");
inline const QString NMMNDISourceManagerSourceKey = QStringLiteral("source");

} // namespace vela
