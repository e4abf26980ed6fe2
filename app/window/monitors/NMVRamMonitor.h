#pragma once

#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

namespace vela {

// The memory of the first graphics card whose driver tells of it, in bytes; else zeros. Read every five seconds.
class NMVRamMonitor : public Object {
public:
    static NMVRamMonitor& sharedVRamMonitor();
    void start();

    // The sizes change together, on the main thread.
    Property<qint64> totalVram{this, "totalVram"}, freeVram{this, "freeVram"}, usedVram{this, "usedVram"};

private:
    Timer timer_;
};

} // namespace vela
