#pragma once

#include "platform/object/Property.h"

namespace vela {

class HYRemoteDeviceSetup;

// A panel of keys, from when it is first plugged in until the application ends. Main thread.
class HYRemoteDevice : public Object {
public:
    Property<QString> identifier{this, "identifier"};
    Property<QString> name{this, "name"};
    Property<bool> isConnected{this, "isConnected"};
    // The one setup, of all open shows, that gets its presses and lights it.
    Weak<HYRemoteDeviceSetup> delegate;

    // The kind, as a show stores it.
    virtual QString remoteDeviceClassName() const = 0;
    virtual Ref<HYRemoteDeviceSetup> makeRemoteDeviceSetup() const = 0;
    // Listens to the keys, and shows the delegate's buttons and nothing else.
    virtual void initialize() = 0;
    // Goes dark and deaf.
    virtual void cleanUp() = 0;
};

} // namespace vela
