#pragma once

#include "platform/data/FileDescriptor.h"

#include <QFile>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace vela {

// The address of a socket in a folder. An address holds some 100 letters, which a folder's path may exceed, so it leads
// through the folder's descriptor, and is good for as long as this lives.
class SocketAddress {
public:
    SocketAddress(const QString& folder, const QString& name)
        : folder_(open(QFile::encodeName(folder).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC)) {
        std::snprintf(address_.sun_path, sizeof address_.sun_path, "/proc/self/fd/%d/%s", int(folder_),
                      QFile::encodeName(name).constData());
    }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address_); }

private:
    const FileDescriptor folder_;
    sockaddr_un address_{.sun_family = AF_UNIX};
};

} // namespace vela
