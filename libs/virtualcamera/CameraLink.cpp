#include "libs/virtualcamera/CameraLink.h"

#include "libs/virtualaudio/HYAudioVirtualDriverComLink.h"
#include "platform/data/SocketAddress.h"

#include <QJsonDocument>
#include <QJsonObject>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace vela {

namespace {

const QString socketName = QStringLiteral("camera.socket");
constexpr int longestMessage = 64 * 1024;
constexpr timeval patience{2, 0};

int newSocket() {
    return socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
}

bool isOurUser(int socket) {
    ucred peer;
    socklen_t size = sizeof peer;
    return getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == getuid();
}

PixelBufferRef mapPicture(int file, const QJsonObject& message) {
    const int width = message["width"].toInt(), height = message["height"].toInt(),
              row = message["bytesPerRow"].toInt();
    const size_t size = size_t(std::max(0, row)) * size_t(std::max(0, height));
    struct stat status;
    if (fstat(file, &status) != 0 || size == 0 || size_t(status.st_size) < size) return nullptr;
    void* bytes = mmap(nullptr, size, PROT_READ, MAP_SHARED | MAP_POPULATE, file, 0);
    if (bytes == MAP_FAILED) return nullptr;
    return PixelBuffer::wrap({width, height}, PixelFormat::BGRA, {{static_cast<uint8_t*>(bytes), width, height, row}},
                             [=] { munmap(bytes, size); });
}

} // namespace

std::unique_ptr<CameraLink> CameraLink::connect() {
    auto link = std::make_unique<CameraLink>(newSocket());
    for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(link->socket_, SOL_SOCKET, option, &patience, sizeof patience);
    const SocketAddress address(virtualDriverFolder(), socketName);
    if (::connect(link->socket_, address.get(), sizeof(sockaddr_un)) != 0 || !isOurUser(link->socket_)) return nullptr;
    return link;
}

int CameraLink::listen() {
    const QString folder = virtualDriverFolder();
    // Held for as long as the process lives.
    const int lock = folder.isEmpty() ? -1
                                      : open(QFile::encodeName(folder + "/camera.lock").constData(),
                                             O_CREAT | O_RDWR | O_CLOEXEC, 0600);
    if (lock < 0 || flock(lock, LOCK_EX | LOCK_NB) != 0) return -1;
    QFile::remove(folder + '/' + socketName);
    const int listener = newSocket();
    const bool listens =
        bind(listener, SocketAddress(folder, socketName).get(), sizeof(sockaddr_un)) == 0 && ::listen(listener, 8) == 0;
    return listens ? listener : -1;
}

std::unique_ptr<CameraLink> CameraLink::accept(int listener) {
    auto link = std::make_unique<CameraLink>(accept4(listener, nullptr, nullptr, SOCK_CLOEXEC));
    return isOurUser(link->socket_) ? std::move(link) : nullptr;
}

bool CameraLink::send(const QJsonObject& message, int file) {
    QByteArray bytes = QJsonDocument(message).toJson(QJsonDocument::Compact);
    iovec part{bytes.data(), size_t(bytes.size())};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof file)] = {};
    msghdr packet{.msg_iov = &part, .msg_iovlen = 1};
    if (file >= 0) {
        packet.msg_control = control;
        packet.msg_controllen = sizeof control;
        *CMSG_FIRSTHDR(&packet) = {
            .cmsg_len = CMSG_LEN(sizeof file), .cmsg_level = SOL_SOCKET, .cmsg_type = SCM_RIGHTS};
        std::memcpy(CMSG_DATA(CMSG_FIRSTHDR(&packet)), &file, sizeof file);
    }
    isBroken_ = isBroken_ || TEMP_FAILURE_RETRY(sendmsg(socket_, &packet, MSG_NOSIGNAL)) < 0;
    return !isBroken_;
}

std::optional<QJsonObject> CameraLink::receive(int* file) {
    QByteArray bytes(longestMessage, Qt::Uninitialized);
    iovec part{bytes.data(), size_t(bytes.size())};
    alignas(cmsghdr) char control[CMSG_LEN(sizeof(int))];
    msghdr packet{
        .msg_iov = &part, .msg_iovlen = 1, .msg_control = control, .msg_controllen = file ? sizeof control : 0};
    const ssize_t size = TEMP_FAILURE_RETRY(recvmsg(socket_, &packet, MSG_CMSG_CLOEXEC));
    isBroken_ = isBroken_ || size <= 0;
    if (isBroken_) return std::nullopt;
    if (const cmsghdr* header = CMSG_FIRSTHDR(&packet); header && header->cmsg_type == SCM_RIGHTS)
        std::memcpy(file, CMSG_DATA(header), sizeof(int));
    return QJsonDocument::fromJson(bytes.left(size)).object();
}

std::optional<QString> CameraLink::ask(const Request& request) {
    QJsonObject message{{"property", request.property}, {"camera", request.camera}, {"value", request.value}};
    if (const PixelBufferRef& picture = request.picture) {
        message["width"] = picture->width();
        message["height"] = picture->height();
        message["bytesPerRow"] = picture->bytesPerRow();
    }
    if (!send(message, request.picture ? request.picture->descriptor() : -1)) return std::nullopt;
    const QJsonValue value = receive().value_or(QJsonObject()).value("value");
    return value.isString() ? std::optional(value.toString()) : std::nullopt;
}

std::optional<CameraLink::Request> CameraLink::nextRequest() {
    int number = -1;
    const std::optional<QJsonObject> message = receive(&number);
    const FileDescriptor file(number);
    if (!message) return std::nullopt;
    return Request{(*message)["property"].toString(), (*message)["camera"].toString(), (*message)["value"].toString(),
                   mapPicture(file, *message)};
}

void CameraLink::answer(const std::optional<QString>& value) {
    send(value ? QJsonObject{{"value", *value}} : QJsonObject());
}

} // namespace vela
