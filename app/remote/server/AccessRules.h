#pragma once

#include "platform/net/HttpServer.h"

namespace vela {

// Who may ask remote control. With a password, whoever knows it, from any web page. Without one everybody in the
// network, but no page of another site. For any thread.

// How long the request has to wait before `checkAccess`, since its client guesses; none when it is to be refused.
std::optional<Seconds> waitBeforeCheck(const HttpServerRequest& request);
// An `apiError` when the request may not pass. The files of the web remote need no password.
Result<void> checkAccess(const HttpServerRequest& request, bool isForWebRemoteFile);
// The answer to a browser that asks what a page may send; none when the request is no such question, or pages may not.
std::optional<HttpServerAnswer> preflightAnswer(const HttpServerRequest& request);
// Adds the headers that every answer has. It is not to be stored, unless it names its caching.
void addCommonHeaders(HttpHeaders& headers);

// Whether a "Host" names this machine in a way that no stranger's name server can.
bool isOwnHost(const QByteArray& hostHeader);

} // namespace vela
