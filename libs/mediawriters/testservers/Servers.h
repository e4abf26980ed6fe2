// Servers on loopback that streams are sent to.
#pragma once

#include "libs/mediawriters/rtmp/RtmpMessage.h"

#include <QProcess>
#include <QTemporaryDir>
#include <atomic>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace vela {

// Calls a function with each connection, on a thread of its own.
class Listening {
public:
    explicit Listening(std::function<void(int socket, const std::atomic<bool>& isEnding)> serve);
    ~Listening();
    int port() const { return port_; }

private:
    int listener_ = -1, port_ = 0;
    std::atomic<bool> isEnding_{false};
    std::vector<std::thread> threads_; // of the acceptor, which also ends them
    std::thread acceptor_;
};

// nginx with its RTMP module, which records what it is sent, and its stream module in front for TLS.
class RtmpServer {
public:
    // `onPublish`: a web address that is asked about each stream.
    explicit RtmpServer(const QString& onPublish = {});
    ~RtmpServer();
    // Ends it without a word to its clients; `start` brings it back at the same ports.
    void kill();
    void start();
    int port() const { return port_; }
    int securePort() const { return securePort_; }
    QString certificate() const { return folder_.filePath("certificate.pem"); } // for "localhost"
    // The recording, as soon as it is closed.
    QString recording(const QString& key) const;

private:
    QTemporaryDir folder_;
    QProcess process_;
    int port_, securePort_;
};

// Lies between a stream and its server, as a network does.
class Network {
public:
    explicit Network(int serverPort);
    int port() const { return listening_.port(); }

    std::atomic<int> bytesPerSecond{1 << 30}; // towards the server; 0 lets nothing through
    std::atomic<bool> isCut{false};

private:
    void carry(int client, int serverPort, const std::atomic<bool>& isEnding);
    Listening listening_;
};

// Wants a name and a password, in the way of such servers, and then takes the stream.
class LoginServer {
public:
    LoginServer(QString user, QString password);
    int port() const { return listening_.port(); }
    int mediaMessages() const { return mediaMessages_; }

private:
    void serve(int socket, const std::atomic<bool>& isEnding);
    QString refusal(const QString& application) const; // empty: welcome
    const QString user_, password_;
    std::atomic<int> mediaMessages_{0};
    Listening listening_;
};

} // namespace vela
