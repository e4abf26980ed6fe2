#pragma once

#include "platform/capture/Alarm.h"
#include "platform/capture/Cameras.h"
#include "platform/threads/OwnedThread.h"

namespace vela {

// The nodes /dev/video… that send pictures which we can read.
class V4L2Cameras : public Cameras {
public:
    // Lists the cameras that are there before it returns.
    V4L2Cameras();
    ~V4L2Cameras() override;

private:
    struct Node {
        uint64_t inode = 0; // another one is another device, however quickly it took the name
        Ref<Camera> camera;
        bool isSettled = false;   // else it is looked at again and again
        double forbiddenFrom = 0; // host seconds; a new node is closed to us until the system has set its rights
    };

    void watch();
    void scan(Seconds graceForRights);
    void examine(const QString& name, Node& node);
    void replaceCamera(Node& node, Ref<Camera> camera);

    FileDescriptor changes_;
    std::map<QString, Node> nodes_;
    Alarm end_;
    OwnedThread thread_;
};

} // namespace vela
