#pragma once

#include "app/core/show/OutsideName.h"
#include "app/remote/control/panels/HYRemoteDevice.h"
#include "app/remote/control/surfaces/HYRemoteSurface.h"

namespace vela {

// Binds one panel to one surface of a show. Either may be missing; what it was is then kept, to be stored again. Of
// several open shows with a surface for a panel one drives it. Main thread.
class HYRemoteDeviceSetup : public Object, public HYRemoteSurfaceChangeSubscriber {
public:
    ~HYRemoteDeviceSetup() override;

    Property<Ref<HYRemoteSurface>> remoteSurface{this, "remoteSurface", {}, &HYRemoteDeviceSetup::bindSurface};
    Property<Ref<HYRemoteDevice>> remoteDevice{this, "remoteDevice", {}, &HYRemoteDeviceSetup::bindDevice};
    Computed<QString> remoteSurfaceName{this, "remoteSurfaceName", {"remoteSurface.name"}, [this] {
                                            return remoteSurface() ? remoteSurface->name() : QString();
                                        }};
    Property<QString> remoteDeviceName{this, "remoteDeviceName"};
    QString remoteSurfaceIdentifier, remoteDeviceIdentifier, remoteDeviceClassName;
    // The name of the open show that drives its panel in place of this one; else empty.
    Property<QString> takenBy{this, "takenBy"};
    // Whether the panel is there for this show.
    Computed<QString> status{
        this, "status", {"remoteDevice.isConnected", "takenBy"}, [this] { return textOfStatus(); }};
    void takePanel() { name_ ? name_->take() : void(); }
    Weak<Show> show;

    QVariantMap getDictionaryRepresentation() const;
    // Lets go of the surface's page and of the panel, which goes dark.
    void cleanUp();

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
    void subscribe(const Ref<HYRemoteSurface>& surface);
    void updateRemoteDeviceDelegate();

    std::unique_ptr<OutsideName> name_; // while it has both
    Ref<HYRemoteSurface> subscribed_;
    Ref<HYRemoteDevice> driven_;
};

} // namespace vela
