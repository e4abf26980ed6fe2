#pragma once

#include "platform/data/FileDescriptor.h"
#include "platform/object/Result.h"

#include <functional>

namespace vela {

// Puts a request to a driver. False with errno set.
using DriverCall = std::function<bool(unsigned long request, void* argument)>;

// An open /dev/video… on which nothing waits.
class V4L2Node {
public:
    explicit V4L2Node(const QString& path);

    // False with errno set.
    bool isOpen() const { return file_ >= 0; }
    int descriptor() const { return file_; }
    bool call(unsigned long request, void* argument) const;
    operator DriverCall() const { return std::bind_front(&V4L2Node::call, this); }

private:
    FileDescriptor file_;
};

// What errno means for a camera.
Error cameraError();

} // namespace vela
