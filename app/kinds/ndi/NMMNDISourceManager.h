#pragma once

#include "app/kinds/devices/DeviceDiscovery.h"
#include "app/kinds/ndi/NMMMetadataListener.h"
#include "app/kinds/ndi/NMMNDISource.h"
#include "libs/ndi/NDISourceBrowser.h"

namespace vela {

// Brings the NDI sources of the network into the registry, but not the outputs of the open shows. When the user changes
// where to look, all go and are found anew. It works on the main thread.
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
    void offerSourcesAgain();
    Ref<NMMNDISource> sourceWithNDISource(const Ref<NDIReceiveSource>& source) const;
    void remove(const Ref<NMMNDISource>& device);
    void post(const QString& notification, const Ref<NMMNDISource>& device) const;

    Ref<NDISourceBrowser> sourceBrowser_;
    Token settingsToken_, addressToken_;
};

// Posted on the main thread, with the NMMNDISource under the key.
inline const QString NMMNDISourceManagerDidAddSourceNotification =
    QStringLiteral("NMMNDISourceManagerDidAddSourceNotification");
inline const QString NMMNDISourceManagerDidRemoveSourceNotification =
    QStringLiteral("NMMNDISourceManagerDidRemoveSourceNotification");
inline const QString NMMNDISourceManagerSourceKey = QStringLiteral("source");

} // namespace vela
