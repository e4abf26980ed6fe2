#pragma once

#include <QByteArray>
#include <functional>

namespace vela {

// Whether patches may call addresses in order to steer something. They may not, unless whoever renders says so: a
// composition may come from a stranger, and is also rendered when nobody has asked for it.
class OutsideCalls {
public:
    // Counts for what this thread renders while it lives.
    explicit OutsideCalls(bool areAllowed);
    OutsideCalls(const OutsideCalls&) = delete;
    ~OutsideCalls();
    static bool areAllowed();

    // Whoever loads a picture while calls are not allowed sends this header, and keeps it in redirects: our own server
    // then gives pictures, and changes nothing.
    static constexpr const char* OnlyPictures = "X-VelaCast-Only-Pictures";

    // The application's own server, on this machine. From any thread.
    struct OwnServer {
        int port = 0; // while it is stopped
        QByteArray passwordHash = {};
    };
    static OwnServer ownServer();
    static void setOwnServer(const OwnServer& server);

private:
    const bool wereAllowed_;
};

// Whether patches may load pictures, from files or addresses. They may, unless whoever renders says no.
class PictureLoading {
public:
    // Counts for what this thread renders while it lives. The function is called only when a picture is wanted.
    explicit PictureLoading(const std::function<bool()>& isAllowed);
    PictureLoading(const PictureLoading&) = delete;
    ~PictureLoading();
    static bool isAllowed();

private:
    const std::function<bool()>* const before_;
};

} // namespace vela
