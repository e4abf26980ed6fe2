#pragma once

#include "platform/capture/Camera.h"

#include <map>

namespace vela {

// The cameras of the machine, kept up to date. Safe from any thread. Two back ends fill it: V4L2Cameras and
// SimulatedCameras.
class Cameras : public std::enable_shared_from_this<Cameras> {
public:
    using Handler = std::function<void(const Ref<Camera>&)>;

    // The cameras of Video4Linux2. The first call asks each what it can do, which may take a second.
    static std::shared_ptr<Cameras> shared();
    // Puts others in place, for those who ask from now on; null goes back to the real ones.
    static void setShared(std::shared_ptr<Cameras> cameras);
    virtual ~Cameras() = default;

    // In the order in which they came.
    QList<Ref<Camera>> cameras() const;
    // The IDs of those that are plugged in, but have not yet said what they can do: they may come at any time.
    QStringList silentCameras() const;
    // Calls `connected` at once for each camera that is there, and later both on a thread of the back end: each camera
    // once, in order, none lost. Ending waits for a call in progress on another thread, so handlers must not wait for
    // the main thread.
    [[nodiscard]] Token observe(Handler connected, Handler disconnected);

protected:
    void add(const Ref<Camera>& camera);
    void remove(const Ref<Camera>& camera);
    void setSilentCameras(const QStringList& identifiers);

private:
    struct Observer {
        Handler connected, disconnected;
    };
    void tell(Handler Observer::*handler, const Ref<Camera>& camera);

    mutable std::recursive_mutex mutex_;
    QList<Ref<Camera>> cameras_;
    QStringList silentCameras_;
    std::map<int, Observer> observers_;
    int lastObserver_ = 0;
};

} // namespace vela
