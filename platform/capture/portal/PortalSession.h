#pragma once

#include "platform/data/FileDescriptor.h"
#include "platform/object/Result.h"

#include <memory>
#include <vector>

struct _GDBusConnection;
struct _GMainContext;
struct _GUnixFDList;
struct _GVariant;

namespace vela {

// One session with the desktop's ScreenCast portal, over a bus connection of its own: closing that ends the session.
// Use it from one thread at a time.
class PortalSession {
public:
    enum Kind : uint32_t { Monitor = 1, Window = 2 };
    struct Grant {
        uint32_t node = 0;                        // in PipeWire
        std::shared_ptr<FileDescriptor> pipeWire; // a connection on which the node is seen; -1 when there is none
        QString restoreToken; // good for one further session; empty when the user or the portal keeps nothing
    };

    PortalSession();
    ~PortalSession();
    PortalSession(const PortalSession&) = delete;

    // Shows the dialog, unless the token is still good, and waits for the user. Once.
    Result<Grant> start(Kind kind, bool showsCursor, const QString& restoreToken);
    // Whether the desktop has ended it. Does not wait.
    bool hasClosed();
    // For when its stream has ended: whether the user has stopped sharing, or what was shared is gone, which the
    // desktop tells in the same way. Waits a second for that word.
    bool wasStopped();

private:
    using Value = std::shared_ptr<_GVariant>;
    Result<void> connect();
    void hear(const char* interface, const char* path, _GVariant* parameters);
    Result<Value> call(const char* interface, const char* method, _GVariant* parameters,
                       _GUnixFDList** files = nullptr);
    // Calls a method that answers later, through a request of its own name, and gives its results.
    Result<Value> request(const char* method, _GVariant* parameters);
    // Which kinds of something the desktop has; 0 when it does not tell.
    uint32_t available(const char* property);
    int openPipeWire();

    _GMainContext* context_;
    _GDBusConnection* bus_ = nullptr;
    std::vector<unsigned> subscriptions_;
    QByteArray session_;
    QMap<QByteArray, Value> responses_; // by the path of their request
    bool hasClosed_ = false, wasStopped_ = false;
};

} // namespace vela
