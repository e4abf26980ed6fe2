#pragma once

#include "app/core/show/Reach.h"
#include "platform/net/HttpServer.h"
#include "platform/object/UndoManager.h"
#include "platform/threads/MainThread.h"

namespace vela {

// A refusal of remote control; its code is the status.
Error apiError(int status, const QString& description);
// In the form of all errors. One that is no `apiError` is 500.
HttpServerAnswer errorAnswer(const Error& error);
// What JSON cannot hold becomes null, however deep it lies.
QVariant jsonValue(const QVariant& value);

// Requests with it in the header "X-VelaCast-Panel" are presses of a panel at this machine, and so the operator's. Only
// the hidden page that brings them about has it.
const QByteArray& panelPass();
// While one lives, this thread handles such a request.
class PanelRequest {
public:
    explicit PanelRequest(const HttpServerRequest& request);
    ~PanelRequest();
    PanelRequest(const PanelRequest&) = delete;
    static bool isHere();
};

// Whether no request gets to its handler without the password.
bool areRequestsProtected();

// The one hop of a handler. It runs at once on the main thread itself; an exception reaches the caller. What it changes
// is no step of the operator's undo, unless a panel has asked for it.
template <typename F> auto resultFromMain(F&& block) {
    std::optional<std::invoke_result_t<F>> result;
    dangerously_dispatch_sync_to_main_if_needed([&, isOperators = PanelRequest::isHere()] {
        std::optional<ChangesFromElsewhere> remote;
        if (!isOperators) remote.emplace();
        const EnteredByRemote entered(areRequestsProtected());
        result.emplace(block());
    });
    return std::move(*result);
}

// A request to remote control and the way back. A copy may answer later, from any thread. Answers get the headers that
// other web pages need, and texts are packed when the client takes that.
struct RemoteExchange {
    HttpServerRequest request;
    // None for a URL that the application was asked to open: its handler runs on the main thread, and nobody listens.
    std::optional<HttpResponder> connection = {};

    void send(HttpServerAnswer answer) const;
    // As JSON:API.
    void sendDocument(int status, const QVariantMap& document, HttpHeaders headers = {}) const;
    void sendError(const Error& error) const;
    // 405.
    void sendAllowedMethods(const QByteArrayList& methods) const;
};

} // namespace vela
