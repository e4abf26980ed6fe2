#pragma once

#include "app/remote/control/panels/HYRemoteDevice.h"
#include "app/remote/control/surfaces/HYRemoteSurface.h"

namespace vela {

// Binds one panel to one surface of a show. Either may be missing; what it was is then kept, to be stored again. Main
// thread.
class HYRemoteDeviceSetup : public Object, public HYRemoteSurfaceChangeSubscriber {
public:
    ~HYRemoteDeviceSetup() override;

    Property<Ref<HYRemoteSurface>> remoteSurface{this, "remoteSurface", {}, &HYRemoteDeviceSetup::bindSurface};
    Property<Ref<HYRemoteDevice>> remoteDevice{this, "remoteDevice", {}, &HYRemoteDeviceSetup::bindDevice};
    Computed<QString> remoteSurfaceName{this, "remoteSurfaceName", {"remoteSurface.name"}, [this] {
                                            return remoteSurface() ? remoteSurface->name() : QString();
                                        }};
    Property<QString> remoteDeviceName{this, "remoteDeviceName"};
    // Whether the panel is there for this show; one that another show drives does nothing here.
    Computed<QString> status{this,
                             "status",
                             {"remoteDevice.isConnected", "remoteDevice.delegate", "remoteSurface"},
                             [this] { return textOfStatus(); }};
    QString remoteSurfaceIdentifier, remoteDeviceIdentifier, remoteDeviceClassName;

    QVariantMap getDictionaryRepresentation() const;
    // Lets go of the surface's page and of the panel, which goes dark.
    void cleanUp();
    // Drives the panel, unless another show does.
    void updateRemoteDeviceDelegate();

    // What its panel asks. A press answers whether there is a button.
    QList<HYRemoteSurface::Button> remoteSurfaceButtons() const;
    virtual bool triggerButtonAt(qint64 x, qint64 y) = 0;

protected:
    // Null while it has none, or another show drives it.
    Ref<HYRemoteDevice> drivenDevice() const;

private:
    QString textOfStatus() const;
    void bindSurface();
    void bindDevice();
    void removeOurselfsAsDelegateFromRemoteDevice();

    Ref<HYRemoteSurface> subscribed_;
    Ref<HYRemoteDevice> driven_;
};

} // namespace vela
