#pragma once

#include <QByteArray>
#include <QString>
#include <functional>

namespace vela {

// Whether patches may call addresses in order to steer something. They may not, unless whoever renders says so: a
// composition may come from a stranger, and is also rendered when nobody has asked for it.
class OutsideCalls {
public:
    // Hears why one of the calls that belong together under that name failed, and an empty text when all of them went
    // well. From any thread, also long after the render.
    using Report = std::function<void(const QString& name, const QString& failure)>;

    // Turns an address as it is written into the one that is meant.
    using Meaning = std::function<QString(const QString& address)>;

    // Counts for what this thread renders while it lives, and so must the functions.
    explicit OutsideCalls(bool areAllowed, const Report* report = nullptr, const Meaning* meaning = nullptr);
    OutsideCalls(const OutsideCalls&) = delete;
    ~OutsideCalls();
    static bool areAllowed();
    static Report report(); // does nothing where nobody wants one
    static QString meantBy(const QString& address);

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
    const Report* const reportBefore_;
    const Meaning* const meaningBefore_;
};

// Whether patches may load pictures, from files or addresses. They may not, unless whoever renders says so.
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
