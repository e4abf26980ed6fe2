#pragma once

#include "platform/data/FileDescriptor.h"
#include "platform/frames/PixelBuffer.h"

namespace vela {

inline const QString CameraExtensionIdentifier = QStringLiteral("com.nemba.velaCast.CameraExtension");

// One end of a connection between the application and the process of the virtual cameras, on a socket that only their
// user can reach. The application asks and waits for the answer. For one thread at a time.
class CameraLink {
public:
    // Writes a property of the provider or, with an id, of a camera; or it brings a camera a picture.
    struct Request {
        QString property, camera, value;
        PixelBufferRef
            picture; // BGRA in shared memory. It is not copied: the receiver is done with it when it answers.
    };

    explicit CameraLink(int socket) : socket_(socket) {}
    // Null when the process does not run.
    static std::unique_ptr<CameraLink> connect();
    // What the property reads afterwards. None when there is no such property or camera, or the link is broken.
    std::optional<QString> ask(const Request& request);
    bool isBroken() const { return isBroken_; }

    // For the process of the cameras: the socket to accept on; below 0 when another process has it.
    static int listen();
    // Null for a stranger.
    static std::unique_ptr<CameraLink> accept(int listener);
    // None when the application has gone.
    std::optional<Request> nextRequest();
    void answer(const std::optional<QString>& value);

private:
    bool send(const QJsonObject& message, int file = -1);
    std::optional<QJsonObject> receive(int* file = nullptr);

    const FileDescriptor socket_;
    bool isBroken_ = false;
};

} // namespace vela
