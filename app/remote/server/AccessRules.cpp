#include "app/remote/server/AccessRules.h"

#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/server/RemoteExchange.h"
#include "app/remote/server/Tickets.h"
#include "platform/composition/OutsideCalls.h"
#include "platform/net/Guesses.h"
#include "platform/net/ThisMachine.h"

#include <arpa/inet.h>

namespace vela {

namespace {

bool isProtected() {
    return HYHTTPSecurityProvider::shared().isProtected();
}

std::optional<QByteArray> credential(const HttpServerRequest& request, const char* header, const char* parameter) {
    if (request.headers.contains(header)) return request.headers.value(header);
    const auto value = request.parameter(parameter);
    return value ? std::optional(value->toUtf8()) : std::nullopt;
}

bool hasCredential(const HttpServerRequest& request) {
    return credential(request, "X-VelaCast-Password", "pw") ||
           credential(request, "X-VelaCast-Password-SHA256", "pwSHA256");
}

bool hasRightPassword(const HttpServerRequest& request) {
    const auto& security = HYHTTPSecurityProvider::shared();
    if (redeemTicket(request)) return true;
    if (const auto plain = credential(request, "X-VelaCast-Password", "pw"))
        return security.plainPasswordIsValid(*plain);
    const auto hash = credential(request, "X-VelaCast-Password-SHA256", "pwSHA256");
    return hash && security.passwordIsValid(QString::fromUtf8(*hash));
}

// Not that the password is wrong: phones would ask for it, and not come back by themselves.
Error passwordIsUnknown() {
    const Error reason = HYHTTPSecurityProvider::shared().storageFailure();
    return apiError(503, reason ? reason.localizedDescription() : QStringLiteral("The password is not known yet."));
}

bool isOwnPage(const HttpServerRequest& request, const char* header) {
    const QUrl page(QString::fromLatin1(request.headers.value(header)));
    const QUrl own("http://" + QString::fromLatin1(request.headers.value("Host")));
    return !page.host().isEmpty() && page.host() == own.host() &&
           page.port(page.scheme() == "https" ? 443 : 80) == own.port(80);
}

// Browsers tell it in one of three ways, and leave out each of them at times.
bool isFromOtherPage(const HttpServerRequest& request) {
    const QByteArray site = request.headers.value("Sec-Fetch-Site");
    return (!site.isEmpty() && site != "same-origin" && site != "none") ||
           (request.headers.contains("Origin") && !isOwnPage(request, "Origin")) ||
           (request.headers.contains("Referer") && !isOwnPage(request, "Referer"));
}

// A page that guesses in the user's own browser must not be taken for the user.
Guesses::Guesser guesserOf(const HttpServerRequest& request) {
    return Guesses::at(request.peerAddress, isFromOtherPage(request) ? " page" : "");
}

Guesses& guesses() {
    static auto& all = *new Guesses;
    return all;
}

QString passwordDigest() {
    return HYHTTPSecurityProvider::shared().hashedPassword();
}

// The program, a source, or what somebody has put into the show.
bool isForPicture(const HttpServerRequest& request) {
    const QString path = request.pathParts().mid(4).join('/');
    return path == "picture" || path.startsWith("data-store/") ||
           (path.startsWith("sources/") && path.endsWith("/picture") && path.count('/') == 2);
}

} // namespace

bool isOwnHost(const QByteArray& hostHeader) {
    in6_addr address;
    if (hostHeader.startsWith('['))
        return inet_pton(AF_INET6, hostHeader.mid(1).split(']').first().split('%').first().constData(), &address) == 1;
    QByteArray name = hostHeader.toLower().split(':').first();
    if (!name.contains('.') || inet_pton(AF_INET, name.constData(), &address) == 1) return true;
    if (name.endsWith('.')) name.chop(1);
    return name.endsWith(".local") || isThisMachine(name);
}

Result<void> checkAccess(const HttpServerRequest& request, bool isForWebRemoteFile) {
    if (request.headers.contains(OutsideCalls::OnlyPictures) && !isForPicture(request))
        return apiError(403, "A composition that came with a show only gets pictures.");
    if (isForWebRemoteFile) return {};
    if (isProtected()) {
        const bool isRight = hasRightPassword(request);
        if (!isRight && !HYHTTPSecurityProvider::shared().isKnown()) return passwordIsUnknown();
        if (hasCredential(request)) guesses().note(guesserOf(request), passwordDigest(), isRight);
        return isRight ? Result<void>() : apiError(401, "Please check your login data");
    }
    if (isFromOtherPage(request)) return apiError(403, "Other web pages may do this only when a password is set.");
    if (!isOwnHost(request.headers.value("Host")))
        return apiError(403, "Use this computer's address or set a password.");
    return {};
}

std::optional<Seconds> waitBeforeCheck(const HttpServerRequest& request) {
    if (!isProtected() || !hasCredential(request)) return Seconds(0);
    return guesses().wait(guesserOf(request), passwordDigest());
}

std::optional<HttpServerAnswer> preflightAnswer(const HttpServerRequest& request) {
    if (request.method != "OPTIONS" || !isProtected()) return {};
    HttpServerAnswer answer{204};
    if (const QByteArray method = request.headers.value("Access-Control-Request-Method"); !method.isEmpty())
        answer.headers.set("Access-Control-Allow-Methods", method);
    if (const QByteArray names = request.headers.value("Access-Control-Request-Headers"); !names.isEmpty())
        answer.headers.set("Access-Control-Allow-Headers", names);
    return answer;
}

void addCommonHeaders(HttpHeaders& headers) {
    if (!headers.contains("Cache-Control")) headers.set("Cache-Control", "no-store");
    headers.set("X-Content-Type-Options", "nosniff");
    if (!isProtected()) return;
    headers.set("Access-Control-Allow-Origin", "*");
    headers.set("Access-Control-Expose-Headers", "Location, Mcp-Session-Id");
}

} // namespace vela
