#pragma once

#include "platform/capture/Alarm.h"
#include "platform/capture/Cameras.h"
#include "platform/threads/OwnedThread.h"

#include <future>

namespace vela {

// The nodes /dev/video… that send pictures which we can read.
class V4L2Cameras : public Cameras {
public:
    // Lists the cameras that are there before it returns, but for those that don't answer.
    V4L2Cameras();
    ~V4L2Cameras() override;

private:
    // What a look at a node tells. Without a camera the one that was there stays.
    struct Finding {
        bool isSettled = false;
        std::optional<Ref<Camera>> camera;
    };
    struct Node {
        uint64_t inode = 0; // another one is another device, however quickly it took the name
        Ref<Camera> camera;
        bool isSettled = false;    // else it is looked at again and again
        double forbiddenFrom = 0;  // host seconds; a new node is closed to us until the system has set its rights
        std::future<Finding> look; // while one is on its way
        double awaitedUntil = 0;   // host seconds; then it may take its time
    };

    void watch();
    void scan(Seconds graceForRights, Seconds patience);
    // Looks at the node elsewhere, for a broken camera can keep its driver busy for minutes.
    static void beginLook(const QString& name, Node& node, Seconds patience);
    static Finding lookAt(const QString& name, const Ref<Camera>& known, double forbiddenFrom);
    void replaceCamera(Node& node, Ref<Camera> camera);
    void noteSilentCameras();

    FileDescriptor changes_;
    std::map<QString, Node> nodes_;
    Alarm end_;
    OwnedThread thread_;
};

} // namespace vela
