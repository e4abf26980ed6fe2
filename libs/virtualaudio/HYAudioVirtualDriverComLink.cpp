#include "libs/virtualaudio/HYAudioVirtualDriverComLink.h"

#include "libs/virtualaudio/SharedMemoryBuffer.h"
#include "platform/data/FileDescriptor.h"
#include "platform/data/SocketAddress.h"
#include "platform/threads/Log.h"
#include "platform/threads/OwnedThread.h"

#include <QDir>
#include <QUuid>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace vela {

namespace {

constexpr size_t LongestName = 256;

// Each process that observes something has a socket in the common folder, and a thread that reads it.
class Listener {
public:
    static Listener& shared() {
        static Listener listener;
        return listener;
    }

    ~Listener() {
        quits_ = true;
        shutdown(socket_, SHUT_RDWR); // wakes the thread
        thread_.join();
        if (!path_.isEmpty()) unlink(path_.constData());
    }

    Token observe(const QString& name, VirtualDriverComLinkHandler handler) {
        auto observer = std::make_shared<Observer>(Observer{name, std::move(handler)});
        std::lock_guard lock(observers_->mutex);
        if (path_.isEmpty()) start();
        observers_->list.append(observer);
        return Token([observers = observers_, observer] {
            std::lock_guard lock(observers->mutex);
            observers->list.removeOne(observer);
        });
    }

private:
    struct Observer {
        QString name;
        VirtualDriverComLinkHandler handler;
    };
    struct Observers {
        std::mutex mutex;
        QList<std::shared_ptr<Observer>> list;
    };

    Listener() : socket_(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {}

    void start() {
        const QString folder = virtualDriverFolder();
        if (folder.isEmpty()) return;
        const QString name = QUuid::createUuid().toString(QUuid::Id128).left(12) + ".signals";
        const int on = 1;
        const bool isOpen = bind(socket_, SocketAddress(folder, name).get(), sizeof(sockaddr_un)) == 0 &&
                            setsockopt(socket_, SOL_SOCKET, SO_PASSCRED, &on, sizeof on) == 0;
        if (!isOpen) {
            reportSystemError("bind");
            return;
        }
        path_ = QFile::encodeName(folder + '/' + name);
        thread_.start(QStringLiteral("velaCast:VirtualDriverComLink"), [this] { listen(); });
    }

    void listen() {
        while (!quits_) {
            char text[LongestName];
            alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred))];
            iovec part{text, sizeof text};
            msghdr message{};
            message.msg_iov = &part;
            message.msg_iovlen = 1;
            message.msg_control = control;
            message.msg_controllen = sizeof control;
            const ssize_t length = recvmsg(socket_, &message, 0);
            if (length <= 0) continue;
            ucred sender{};
            const cmsghdr* header = CMSG_FIRSTHDR(&message);
            if (header && header->cmsg_type == SCM_CREDENTIALS) std::memcpy(&sender, CMSG_DATA(header), sizeof sender);
            if (sender.uid == getuid()) tell(QString::fromUtf8(text, length), sender.pid);
        }
    }

    void tell(const QString& name, pid_t sender) {
        QList<std::shared_ptr<Observer>> observers;
        {
            std::lock_guard lock(observers_->mutex);
            observers = observers_->list;
        }
        for (const auto& observer : observers)
            if (observer->name == name) observer->handler(name, sender);
    }

    const std::shared_ptr<Observers> observers_ = std::make_shared<Observers>(); // shared with the tokens
    const FileDescriptor socket_;
    QByteArray path_; // guarded by the observers' mutex
    std::atomic<bool> quits_{false};
    OwnedThread thread_;
};

} // namespace

QString virtualDriverFolder() {
    QString parent = qEnvironmentVariable("XDG_RUNTIME_DIR");
    if (parent.isEmpty()) parent = QDir::tempPath();
    const QString folder = parent + '/' + QString::fromUtf8(sharedObjectName("driver"));
    const QByteArray path = QFile::encodeName(folder);
    mkdir(path.constData(), 0700);
    struct stat status;
    const bool isOurs = lstat(path.constData(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == getuid() &&
                        (status.st_mode & 077) == 0;
    if (isOurs) return folder;
    velaLog(LogAudio, 1, QStringLiteral("No folder for signals to the virtual audio driver: %1").arg(folder));
    return {};
}

int openVirtualDriverLock() {
    const QString folder = virtualDriverFolder();
    if (folder.isEmpty()) return -1;
    const int lock = open((QFile::encodeName(folder) + "/driver.lock").constData(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
    if (lock < 0) reportSystemError("open");
    return lock;
}

bool isVirtualDriverRunning() {
    const FileDescriptor lock(openVirtualDriverLock());
    return lock >= 0 && flock(lock, LOCK_SH | LOCK_NB) != 0;
}

Token HYAudioVirtualDriverComLink_RegisterCallbackForNotification(const QString& name,
                                                                  VirtualDriverComLinkHandler handler) {
    return Listener::shared().observe(name, std::move(handler));
}

void HYAudioVirtualDriverComLink_PostNotification(const QString& name) {
    const QString folder = virtualDriverFolder();
    if (folder.isEmpty()) return;
    const QByteArray text = name.toUtf8();
    const FileDescriptor from(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const auto entries = QDir(folder).entryList({"*.signals"}, QDir::System);
    for (const QString& entry : entries) {
        const QByteArray path = QFile::encodeName(folder + '/' + entry);
        const SocketAddress address(folder, entry);
        const auto sent =
            sendto(from, text.constData(), size_t(text.size()), MSG_DONTWAIT, address.get(), sizeof(sockaddr_un));
        if (sent >= 0) continue;
        if (errno == ECONNREFUSED)
            unlink(path.constData()); // its process has died
        else if (errno != ENOENT)
            reportSystemError("sendto");
    }
}

} // namespace vela
