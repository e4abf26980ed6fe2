#pragma once

#include <QByteArray>

namespace vela {

// One way in which other programs see a camera. Used under the camera's lock.
class CameraPort {
public:
    virtual ~CameraPort() = default;
    // Whether the port is of use. Else it is made anew a second later.
    virtual bool isUsable() const = 0;
    // Asked once for each frame.
    virtual int countReaders() = 0;
    virtual bool hasReaders() const = 0;
    // A whole picture in the camera's size: Y, U, Y, V, by the matrix of BT.601, without gaps between the rows.
    virtual void send(const QByteArray& yuyv) = 0;
};

} // namespace vela
